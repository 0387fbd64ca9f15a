// The connector's way to the MEGA SDK.
#pragma once

#include <megaapi.h>

#include <memory>
#include <string>

namespace MEGANZ {

// The SDK's error codes that mean something here.
enum SdkError : int {
  kSdkOk = 0,
  kSdkTryAgain = -3,
  kSdkTooOften = -4,
  kSdkNotFound = -9,
  kSdkNoRight = -11,
  kSdkExists = -12,
  kSdkSessionEnded = -15,
  kSdkAccountBlocked = -16,
  kSdkReadError = -21,
  kSdkSecondFactorRequired = -26,
  kSdkMasterOnly = -27,
};

// It keeps a database in `folder`, which ends in "/". Null in a build without the SDK. Each kind of
// build links its own definition.
std::unique_ptr<mega::MegaApi> NewClient(const std::string& user_agent, const std::string& folder);

// One request to the service, made and waited for:
//
//   if (Request([&](auto* done) { client->remove(node, done); }).failed()) ...
class Request {
 public:
  template <class Start>
  explicit Request(Start start) {
    start(&listener_);
    listener_.wait();
  }

  int error() { return listener_.getError()->getErrorCode(); }
  bool failed() { return error() != kSdkOk; }
  mega::MegaRequest& answer() { return *listener_.getRequest(); }

 private:
  mega::SynchronousRequestListener listener_;
};

}  // namespace MEGANZ
