#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>

#include "common/json_object.h"
#include "common/records.h"

namespace DROPBOX_BIZ {

enum class Edition { kPersonal, kBusiness };

// Translates between Dropbox's metadata and the drive's ids and names. Thread-safe.
//
// An id is the item's path, the root's the empty text; it is never percent-decoded. In a Business
// account a shared folder at the root, and everything inside one, has a JSON text instead:
// {"path_display":"/Team","shared_folder_id":"84528"} and
// {"parent_shared_folder_id":"84528","path_display":"/Team/a.txt"}.
//
// Dropbox refuses the names of the lock files of office programs ("~$a.docx", ".~lock.a.odt#"), and
// Business and some personal accounts those of temporary files ("~WRL1.tmp"), so they are stored
// under others.
class Records {
 public:
  explicit Records(Edition edition)
      : edition_(edition), renames_temp_files_(edition == Edition::kBusiness) {}

  // Also of a folder's id with "/" and a name after it: so hosts look for items of unknown ids.
  static std::string PathOf(const std::string& id);
  static std::string FolderOf(const std::string& path);

  // Throws when a member is missing; `out` then stays as it was. Where only one kind of item can be
  // meant Dropbox leaves out ".tag": `untagged` says which.
  void FillData(const JsonObject& metadata, _FS_FILE_V2* out, const char* untagged = "file");

  // The item's path. Dropbox spells only its last name reliably, while hosts compare ids letter by
  // letter: the folders on the way are spelled as FillData last met them. Throws without a path.
  std::string ShownPath(const JsonObject& metadata) const;
  // The id of the folder that holds an entry of the change listing.
  std::string ParentId(const JsonObject& metadata) const;
  // The path of a deleted entry may be taken by a folder that is not shared.
  void Forget(const std::string& path);

  // Where an item of that name is to be stored in the folder at `folder_path`.
  std::string StoredPath(const std::string& folder_path, std::string name);
  // The same once Dropbox has refused the name: another path, if such items can have one.
  std::string OtherPath(const std::string& folder_path, const std::string& name);
  std::string ShownName(const JsonObject& metadata) const;

 private:
  std::string IdOf(const std::string& path, const std::string& shared_folder) const;

  const Edition edition_;
  mutable std::mutex mutex_;
  struct Folder {
    std::string name;  // with the "/" before it
    // What its own id holds; nothing once it was deleted.
    std::optional<std::string> shared_folder;
  };
  std::map<std::string, Folder> folders_;  // by lower-case path
  bool renames_temp_files_;
  std::set<std::string> temp_paths_;  // in lower case: the temporary files, which lack their "~"
};

}  // namespace DROPBOX_BIZ
