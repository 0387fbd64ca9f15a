// The names of files that running uploads use on the way. Listings leave them out.
#pragma once

#include <string>
#include <vector>

namespace tsbr {

// Hides the names in a folder while it lives.
class HiddenNames {
 public:
  HiddenNames(const std::string& folder, const std::vector<std::string>& names);
  HiddenNames(const HiddenNames&) = delete;
  ~HiddenNames();

 private:
  std::vector<std::string> keys_;
};

// Lives as long as a listing: a name that was hidden at any moment since its start stays hidden.
class ListingScope {
 public:
  explicit ListingScope(std::string folder);
  ListingScope(const ListingScope&) = delete;
  ~ListingScope();

  bool IsHidden(const std::string& name) const;

 private:
  const std::string folder_;
};

}  // namespace tsbr
