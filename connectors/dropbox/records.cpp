#include "connectors/dropbox/records.h"

#include "common/closed_folder.h"
#include "common/rfc3339.h"
#include "common/text.h"
#include "connectors/common/json_request.h"
#include "connectors/common/true_sizes.h"
#include "platform/unicode.h"

namespace DROPBOX_BIZ {
namespace {

constexpr std::string_view kLockPrefix = "~$";
constexpr std::string_view kStoredLockPrefix = "~!$";
constexpr std::string_view kDotLockPrefix = ".~";
constexpr std::string_view kStoredDotLockPrefix = ".!~";

bool IsTempFile(const std::string& name) {
  return name.starts_with('~') && name.find(".tmp") != name.npos;
}

bool LiesInRoot(const std::string& path) { return Records::FolderOf(path).empty(); }

// Dropbox compares paths without regard to case.
std::string TopFolderKey(const std::string& path) {
  return platform::ToLower(path.substr(0, path.find('/', 1)));
}

// The member that holds an item's shared folder, in its metadata and in its id.
const char* SharedFolderMember(const std::string& path) {
  return LiesInRoot(path) ? "shared_folder_id" : "parent_shared_folder_id";
}

}  // namespace

std::string Records::PathOf(const std::string& id) {
  if (!id.starts_with('{')) return id;
  for (size_t end = id.find('}'); end != std::string::npos; end = id.find('}', end + 1)) {
    const std::optional<JsonObject> json = JsonObject::Parse(id.substr(0, end + 1));
    if (!json) continue;  // That brace belongs to a name.
    const std::string path = json->TextAt("path_display");
    return path.empty() ? id : path + id.substr(end + 1);
  }
  return id;
}

std::string Records::FolderOf(const std::string& path) {
  const size_t slash = path.rfind('/');
  return slash == std::string::npos ? std::string() : path.substr(0, slash);
}

void Records::FillData(const JsonObject& metadata, _FS_FILE_V2* out, const char* untagged) {
  const std::string path = ShownPath(metadata);
  const std::string shared_folder = metadata.TextAt(SharedFolderMember(path));
  const bool folder = metadata.TextAt(".tag", untagged) == "folder";
  long long size = folder ? 0 : static_cast<long long>(metadata.GetObject("size"));
  const bool is_web_document = !folder && !metadata.BoolAt("is_downloadable", true);
  if (is_web_document) size = kUnreadableSize;  // `mv` would take an empty one for copied.
  out->name = ShownName(metadata);
  out->id = IdOf(path, shared_folder);
  out->attr = folder ? kAttrFolder : kAttrFile;
  if (is_web_document || metadata.BoolAt("sharing_info/read_only")) {
    out->attr |= folder ? kAttrTakesNoFiles : kAttrTakesNoChanges;
  }
  out->size = size;
  out->mtime = metadata.TextAt("client_modified", metadata.TextAt("server_modified"));
  if (out->mtime.empty()) out->mtime = TimeToRFC3339(time(nullptr));
  out->ctime = out->atime = out->mtime;
  if (!folder) return;
  const std::lock_guard lock(mutex_);
  folders_[platform::ToLower(path)] = {path.substr(FolderOf(path).size()), shared_folder};
}

std::string Records::ShownPath(const JsonObject& metadata) const {
  const std::string path = metadata.GetObject("path_display"), key = platform::ToLower(path);
  const std::lock_guard lock(mutex_);
  std::string shown;
  for (size_t start = 0, key_end = 0; start < path.size();) {
    const size_t end = std::min(path.find('/', start + 1), path.size());
    key_end = std::min(key.find('/', key_end + 1), key.size());
    const auto folder = folders_.find(key.substr(0, key_end));
    const bool known = end < path.size() && folder != folders_.end();
    shown += known ? folder->second.name : path.substr(start, end - start);
    start = end;
  }
  return shown;
}

std::string Records::ParentId(const JsonObject& metadata) const {
  const std::string parent = FolderOf(ShownPath(metadata));
  if (parent.empty()) return parent;
  // The entry names the shared folder that it lies in. Its folder's id has the one that that lies
  // in, which differs where a folder inside a shared one is shared itself.
  std::string shared_folder = metadata.TextAt("parent_shared_folder_id");
  const std::lock_guard lock(mutex_);
  const auto known = [&](const std::string& path) {
    const auto folder = folders_.find(path);
    return folder == folders_.end() ? std::nullopt : folder->second.shared_folder;
  };
  if (const auto own = known(platform::ToLower(parent))) {
    shared_folder = *own;
  } else if (shared_folder.empty()) {
    shared_folder = known(TopFolderKey(parent)).value_or("");
  }
  return IdOf(parent, shared_folder);
}

void Records::Forget(const std::string& path) {
  const std::lock_guard lock(mutex_);
  const auto folder = folders_.find(platform::ToLower(path));
  if (folder != folders_.end()) folder->second.shared_folder.reset();
}

std::string Records::StoredPath(const std::string& folder_path, std::string name) {
  if (name.starts_with(kLockPrefix)) {
    replace_all(name, kLockPrefix, kStoredLockPrefix);
    return folder_path + "/" + name;
  }
  if (name.starts_with(kDotLockPrefix)) {
    name.replace(0, kDotLockPrefix.size(), kStoredDotLockPrefix);
  }
  const std::lock_guard lock(mutex_);
  const bool temporary = renames_temp_files_ && IsTempFile(name);
  std::string path = folder_path + "/" + name.substr(temporary ? 1 : 0);
  const std::string key = platform::ToLower(path);
  if (temporary) {
    temp_paths_.insert(key);
  } else {
    temp_paths_.erase(key);  // now a file that really has that name
  }
  return path;
}

std::string Records::OtherPath(const std::string& folder_path, const std::string& name) {
  {
    const std::lock_guard lock(mutex_);
    renames_temp_files_ |= IsTempFile(name);
  }
  return StoredPath(folder_path, name);
}

std::string Records::ShownName(const JsonObject& metadata) const {
  std::string name = metadata.GetObject("name");
  if (name.starts_with(kStoredLockPrefix)) replace_all(name, kStoredLockPrefix, kLockPrefix);
  if (name.starts_with(kStoredDotLockPrefix)) {
    name.replace(0, kStoredDotLockPrefix.size(), kDotLockPrefix);
  }
  const std::lock_guard lock(mutex_);
  const bool temporary = temp_paths_.contains(platform::ToLower(metadata.TextAt("path_display")));
  return temporary ? "~" + name : name;
}

std::string Records::IdOf(const std::string& path, const std::string& shared_folder) const {
  if (edition_ == Edition::kPersonal || shared_folder.empty()) return path;
  return JsonOf({{"path_display", path}, {SharedFolderMember(path), shared_folder}}).ToText();
}

}  // namespace DROPBOX_BIZ
