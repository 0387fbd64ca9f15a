#pragma once

#include <ctime>
#include <optional>
#include <string>
#include <vector>

#include "connectors/tests/fake/service.h"

namespace fake {

// pCloud's JSON API. Like the real one it refuses with HTTP 200 and a "result", takes every HTTP
// method for every call, keeps a download link on the content that it was made for, and lets a file
// and a folder share a name. An item whose `extra` has "read_only" is somebody else's, who lets
// the user only read it.
class PCloud : public Service {
 public:
  // `endpoint`: the region that it stands in for.
  explicit PCloud(const std::string& endpoint = "pcloud");

  static Response Refusal(int result);
  void SetLinkLifetime(std::time_t seconds);
  // Links lead there first, and then here: every server that they name has the file.
  void SetBestServer(std::string host);

 private:
  struct Place {
    std::string parent;
    std::string name;
  };

  void Function(const std::string& name, Value (PCloud::*function)(const Request&));
  std::optional<Item> Child(const std::string& parent, const std::string& name, bool folder) const;
  std::optional<Item> Find(const std::string& path, bool folder) const;
  Item Need(const Request& request, bool folder) const;
  Item NeedFolder(const std::string& path) const;
  Place Target(const Request& request, const Item& source) const;
  Value Describe(const Item& item) const;
  Value Metadata(const Item& item) const { return Object({{"metadata", Describe(item)}}); }
  Value Contents(const Request& request, const Item& folder) const;
  Item Store(const Place& place, std::string content, bool replace = true);

  Value UserInfo(const Request& request);
  Value ListFolder(const Request& request);
  Value Stat(const Request& request);
  Value Checksum(const Request& request);
  Value CreateFolder(const Request& request);
  Value Rename(const Request& request);
  Value CopyFile(const Request& request);
  Value Delete(const Request& request);
  Value Upload(const Request& request);
  Value FileLink(const Request& request);
  Value PublicLink(const Request& request);

  std::time_t link_lifetime_ = 6 * 3600;
  std::string best_server_;
  std::vector<Item> linked_;
};

}  // namespace fake
