#pragma once

#include <map>
#include <set>

#include "connectors/tests/fake/service.h"

namespace fake {

// Dropbox's HTTP API 2. An item whose `extra` has "read_only" is somebody else's, who lets the
// user only read it.
class Dropbox : public Service {
 public:
  // A team's space has the shared folder "/Team", whose id is 84528, and is only seen by requests
  // that name its namespace. A folder in it whose `extra` has "shared" is a shared folder itself,
  // with that id.
  enum class Space { kPersonal, kTeam };

  explicit Dropbox(Space space = Space::kPersonal);

  // From now on a team's space is only seen by requests that name this namespace.
  void ChangeRoot(const std::string& name_space);
  // All cursors given out so far are refused from now on.
  void ResetCursors();

 private:
  using Call = Response (Dropbox::*)(const Request&, const Value& arguments);

  Value RootInfo() const;
  void AddCall(const std::string& name, Call call, bool has_paths = true);
  Item Need(const Value& path, const char* error = "path") const;
  std::string CheckFree(const Value& path, const char* error) const;
  std::string SharedFolderAround(const Item& item) const;
  Value Describe(const Item& item, const std::string& path) const;
  Value Describe(const Item& item) const { return Describe(item, tree().PathOf(item.id)); }
  Value ListPage(const std::string& folder, const std::string& marker) const;
  Value ChangePage(std::int64_t position) const;
  std::string ChangeCursor(std::int64_t position) const;
  std::int64_t PositionOf(const Value& cursor) const;
  std::string& Session(const Value& cursor);
  Response Store(const Value& commit, std::string content);

  Response ListFolder(const Request&, const Value& arguments);
  Response Continue(const Request&, const Value& arguments);
  Response LatestCursor(const Request&, const Value& arguments);
  Response LongPoll(const Request& request);
  Response GetMetadata(const Request&, const Value& arguments);
  Response Move(const Request&, const Value& arguments);
  Response CreateFolder(const Request&, const Value& arguments);
  Response Delete(const Request&, const Value& arguments);
  Response Download(const Request& request, const Value& arguments);
  Response Upload(const Request& request, const Value& arguments);
  Response StartSession(const Request& request, const Value& arguments);
  Response Append(const Request& request, const Value& arguments);
  Response Finish(const Request& request, const Value& arguments);
  Response CreateLink(const Request&, const Value& arguments);
  Response ListLinks(const Request&, const Value& arguments);

  const Space space_;
  std::string root_ = "12345";
  int cursor_age_ = 1;
  std::map<std::string, std::string> sessions_;
  std::set<std::string> linked_;
};

}  // namespace fake
