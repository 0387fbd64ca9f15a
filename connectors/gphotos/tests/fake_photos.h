#pragma once

#include <map>
#include <string>
#include <vector>

#include "connectors/tests/fake/service.h"

namespace fake {

// Google Photos' Library API. The folders in the tree's root are albums; every file is a media
// item, whose type goes by its extension.
class Photos : public Service {
 public:
  Photos();

  // The content addresses handed out so far are refused from now on.
  void ExpireAddresses();

 private:
  Item Need(const std::string& id, bool album) const;
  Value Describe(const Request& request, const Item& item) const;
  Response Paged(const Request& request, const char* member, const std::vector<Item>& items,
                 const std::string& token, std::int64_t size, std::int64_t largest_size) const;

  Response List(const Request& request);
  Response Search(const Request& request);
  Response Content(const Request& request);
  Response BatchCreate(const Request& request);

  std::map<std::string, Request> uploads_;  // by token
  int address_series_ = 1;
};

}  // namespace fake
