#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "common/aerror.h"

namespace GOOGLE {

// The ids under which new items are created. Drive allows equal names, so a creation that is
// repeated after a lost answer would leave two items; under the same id it is refused instead.
// Thread-safe.
class NewIds {
 public:
  struct Place {
    std::string parent;
    std::string name;
    bool folder = false;

    auto operator<=>(const Place&) const = default;
  };
  // Asks Drive for unused ids.
  using Generate = std::function<AERROR(std::vector<std::string>& ids)>;

  explicit NewIds(Generate generate) : generate_(std::move(generate)) {}

  // The same id for the same place, until Forget.
  AERROR IdFor(const Place& place, std::string& id);
  void Forget(const Place& place);

 private:
  const Generate generate_;
  std::mutex mutex_;
  std::vector<std::string> spare_;
  std::map<Place, std::string> reserved_;
};

}  // namespace GOOGLE
