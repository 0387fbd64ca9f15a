#pragma once

#include "connectors/tests/fake/service.h"

namespace fake {

// Box's API 2.0. A file whose `extra["type"]` is "web_link" is listed as one.
class Box : public Service {
 public:
  Box();

 private:
  Item Need(const std::string& collection, const std::string& id) const;
  void CheckFree(const std::string& parent, const std::string& name, const std::string& id) const;
  Value Describe(const Item& item) const;
  Value DescribeEvent(const Change& change) const;

  Response List(const Request& request);
  Response CreateFolder(const Request& request);
  Response Update(const Request& request);
  Response Delete(const Request& request);
  Response CheckUpload(const Request& request);
  Response Upload(const Request& request);
  Response Events(const Request& request);
  Response LongPoll(const Request& request);
};

}  // namespace fake
