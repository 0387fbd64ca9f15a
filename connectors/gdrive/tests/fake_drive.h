#pragma once

#include <map>
#include <set>
#include <string>

#include "connectors/tests/fake/service.h"

namespace fake {

// Google Drive's API v3. The tree's root is "My Drive". An item's `extra` may hold:
//   "mimeType"   with one of Google's own types the item has no content, but most have a size
//   "trashed"    it was put into the bin
//   "outside"    "drive" for a shared drive, "shared" for what is shared with the user; such an
//   item
//                lies in the tree's root, but has no parent on the service
//   "not_manager"  of a shared drive: the user may put its items into the bin, but not delete them
//   "also_in"    the id of a second parent
//   "colleagues"  the user may only read it
//   "owner"      it is another's, and the user may do all but delete it or put it into the bin
class Drive : public Service {
 public:
  static constexpr char kRootId[] = "0AMyDrive";

  Drive();

  Item Set(const std::string& path, const std::string& key, const std::string& value);
  // The web-hook address of each running watch, by channel.
  Fields Watches() const;
  void SetWatchLifetime(std::chrono::seconds lifetime);

 private:
  struct Session {
    std::string file_id;  // empty for a new file
    Value metadata;
    std::string fields;
    std::string received = {};
    bool done = false;
  };

  static Response Error(int status, const char* reason);
  Item Need(const Request& request, const std::string& id) const;
  Item NeedOwn(const Request& request, const std::string& id) const;
  std::string SharedDriveOf(const Item& item) const;
  bool MayDelete(const Item& item) const;
  bool IsToldIn(const std::string& feed, const Item& item) const;
  bool IsTrashed(const Item& item) const;
  Value Describe(const Item& item, const std::string& fields) const;
  Response Answer(const std::string& fields, const Item& item) const;

  Response List(const Request& request);
  Response ListTeamDrives(const Request& request);
  Response Get(const Request& request);
  Response Update(const Request& request);
  Response Changes(const Request& request);
  Response Watch(const Request& request);
  Item Apply(const std::string& id, const Value& metadata);

  // fake_drive_uploads.cpp
  Response GenerateIds(const Request& request);
  void CheckNewId(const Value& metadata) const;
  Item Create(const Value& metadata, std::string content);
  Response OpenSession(const Request& request);
  Response Receive(const Request& request);

  std::set<std::string> generated_ids_;
  std::set<std::string> used_ids_;
  std::map<std::string, Session> sessions_;
  Fields watches_;
  std::chrono::seconds watch_lifetime_ = std::chrono::hours(1);
};

}  // namespace fake
