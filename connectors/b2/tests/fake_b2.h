#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "common/http/curl_impl.h"
#include "connectors/tests/fake/service.h"

namespace fake {

// Backblaze B2, as its maker's simulator plays it (tests/servers/start/b2.py). Every request goes
// on to that; here it can be counted and spoiled. The tree stays empty. The account begins with the
// buckets "box" and "other". One at a time in a process: they share the simulator.
class B2 : public Service {
 public:
  struct Key {
    std::string id;
    std::string secret;
  };

  B2();

  const Key& key() const { return key_; }
  // A key for these buckets only, and for names that begin with `prefix`.
  Key MakeKey(const std::vector<std::string>& buckets, const std::string& prefix = "");
  void ExpireTokens() { Ask("expire"); }
  // What later authorisations recommend.
  void SetPartSize(std::int64_t bytes) { Ask("part_size", {{"bytes", std::to_string(bytes)}}); }

  // These are about "box".
  void Put(const std::string& name, const std::string& content);               // whatever the name
  void Discard(const std::string& name) { Ask("discard", {{"name", name}}); }  // all its versions
  std::vector<std::string> Contents(const std::string& name);  // the oldest version first
  std::vector<std::string> Names();
  size_t UnfinishedFiles();

 private:
  struct Version {
    std::string name;
    std::string action;
    std::string content;
  };

  Response PassOn(const Request& request);
  Value Ask(const std::string& call, const Fields& query = {}, const std::string& body = "");
  std::vector<Version> Versions();

  CURLImpl way_;  // to the simulator
  const Key key_;
};

}  // namespace fake
