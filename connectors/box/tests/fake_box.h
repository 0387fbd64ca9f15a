#pragma once

#include <map>
#include <string>

#include "connectors/tests/fake/service.h"

namespace fake {

// Box's API 2.0. A file whose `extra["type"]` is "web_link" is listed as one.
// An item whose `extra` has "read_only" is somebody else's, who lets the user only read it.
class Box : public Service {
 public:
  static constexpr size_t kLargestRequest = 50'000'000;
  static constexpr size_t kPartSize = 8 << 20;

  Box();

  // Whose all tokens are from now on.
  void SetUser(const std::string& id);

 private:
  struct Session {
    std::string id;  // of the file that gets a new version
    std::string parent, name;
    size_t size = 0;
    std::string content = {};
    Value parts = Array();
    bool is_ready = false;  // The first who commits must come again.
  };

  Item Need(const std::string& collection, const std::string& id) const;
  Item NeedVersion(const Request& request, const std::string& id) const;
  void CheckFree(const std::string& parent, const std::string& name, const std::string& id) const;
  Value Describe(const Item& item) const;
  Value DescribeEvent(const Change& change) const;

  Response List(const Request& request);
  Response CreateFolder(const Request& request);
  Response Update(const Request& request);
  Response Delete(const Request& request);
  Response CheckUpload(const Request& request);
  Response Upload(const Request& request);
  Response OpenSession(const Request& request);
  Response UploadPart(const Request& request);
  Response Commit(const Request& request);
  Response Events(const Request& request);
  Response LongPoll(const Request& request);

  Session& NeedSession(const std::string& id);

  std::string user_ = "7";
  std::map<std::string, Session> sessions_;  // until they are committed
};

}  // namespace fake
