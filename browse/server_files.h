// Looks at and changes the items of one storage by folder and name.
#pragma once

#include <optional>
#include <string>

#include "common/protocol.h"

namespace tsbr {

class ServerFiles {
 public:
  explicit ServerFiles(IProtocol_V2& protocol);

  // Whether an item's id is its folder's, "/" and its name. Only there can a free name be asked
  // for.
  bool ids_are_paths() const { return ids_are_paths_; }
  // Such a service takes several files of one name in a folder.
  bool keeps_twins() const { return keeps_twins_; }
  // Such a storage shows a file from its first byte on, and an upload over a file empties it first.
  bool writes_in_place() const { return writes_in_place_; }

  // Whether a renamed file has the time that it had.
  bool renames_keep_times() const { return tells_kinds_; }

  // FILE_NOT_FOUND or PATH_NOT_FOUND when nothing of this kind has the id.
  AERROR LookUp(const std::string& id, unsigned kind, _FS_FILE_V2* found) const;
  // The file, or else the folder, of that name. Where ids are no paths the folder is listed.
  AERROR Find(const std::string& folder, const std::string& name, _FS_FILE_V2* found) const;
  // The same from the folder's listing, which tells two names that are alike apart.
  AERROR FindListed(const std::string& folder, const std::string& name, _FS_FILE_V2* found) const;

  // Within its folder. What has the new name by now stays, wherever the server can check that.
  AERROR Rename(_FS_FILE_V2& file, const std::string& name, std::string* message) const;
  // A file, or a folder with all that is in it. Where the server is too busy at first, a file goes
  // only if it is known to be the same still: ALREADY_EXISTS when somebody has saved it meanwhile.
  AERROR Delete(const _FS_FILE_V2& file, std::string* message = nullptr) const;

  // Whether `found`, as a look-up gives it, is the version that `known` is. Where listings round
  // times, a known one may come from there once it is so old that no save since could look like it.
  bool IsSame(const _FS_FILE_V2& found, const _FS_FILE_V2& known) const;

  IProtocol_V2& protocol() const { return protocol_; }

 private:
  IProtocol_V2& protocol_;
  bool ids_are_paths_ = false;
  bool keeps_twins_ = false;
  bool tells_kinds_ = false;  // When it is asked for an item of either kind.
  bool writes_in_place_ = false;
};

// The same text for names that a server may take for one: in another case or normal form.
std::string NameKey(const std::string& name);

}  // namespace tsbr
