#pragma once

#include <string>

#include "connectors/swift/swift.h"

namespace UCLOUDBIZ {

// The Swift storage of ucloud biz, whose users enter no address.
class ucloudbiz : public SWIFT::Swift {
 public:
  static constexpr ConnectorInfo kInfo = {
      .types = "ucloudbiz",
      .module = "ucloudbiz",
      .auth_type = Swift::kInfo.auth_type,
      .features = Swift::kInfo.features,
  };
  static std::string AuthForm();

  explicit ucloudbiz(IProtocolManager* manager);
};

}  // namespace UCLOUDBIZ
