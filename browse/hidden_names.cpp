#include "browse/hidden_names.h"

#include <mutex>
#include <set>

#include "common/path.h"

namespace tsbr {
namespace {

struct Registry {
  std::mutex mutex;
  std::multiset<std::string> hidden;
  std::set<std::string> formerly;  // Since the start of the oldest running listing.
  int listings = 0;
};

// Never destroyed: transfers may outlive main.
Registry& Names() {
  static auto* const registry = new Registry;
  return *registry;
}

}  // namespace

HiddenNames::HiddenNames(const std::string& folder, const std::vector<std::string>& names) {
  const std::lock_guard lock(Names().mutex);
  for (const std::string& name : names) {
    keys_.push_back(JoinPath(folder, name));
    Names().hidden.insert(keys_.back());
  }
}

HiddenNames::~HiddenNames() {
  const std::lock_guard lock(Names().mutex);
  for (const std::string& key : keys_) {
    Names().hidden.erase(Names().hidden.find(key));
    if (Names().listings > 0) Names().formerly.insert(key);
  }
}

ListingScope::ListingScope(std::string folder) : folder_(std::move(folder)) {
  const std::lock_guard lock(Names().mutex);
  ++Names().listings;
}

ListingScope::~ListingScope() {
  const std::lock_guard lock(Names().mutex);
  if (--Names().listings == 0) Names().formerly.clear();
}

bool ListingScope::IsHidden(const std::string& name) const {
  const std::lock_guard lock(Names().mutex);
  if (Names().hidden.empty() && Names().formerly.empty()) return false;
  const std::string key = JoinPath(folder_, name);
  return Names().hidden.contains(key) || Names().formerly.contains(key);
}

}  // namespace tsbr
