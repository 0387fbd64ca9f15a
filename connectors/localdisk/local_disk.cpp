#include "connectors/localdisk/local_disk.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <climits>
#include <cstdio>

#include "common/folder_link.h"
#include "common/path.h"
#include "common/rfc3339.h"
#include "common/scope_exit.h"
#include "common/text.h"
#include "common/text_result.h"
#include "connectors/localdisk/items.h"
#include "connectors/localdisk/upload_target.h"
#include "platform/disk.h"
#include "platform/own_folder.h"

namespace LOCALDISK {
namespace {

timespec TimeOrOmitted(const char* text) {
  const auto time = ParseRFC3339(OrEmpty(text));
  return time ? timespec{*time, 0} : timespec{0, UTIME_OMIT};
}

bool IsLink(const std::string& path) {
  struct stat status;
  return lstat(path.c_str(), &status) == 0 && S_ISLNK(status.st_mode);
}

// Whether the link leads to a folder on its own path: whoever copies that would never end.
bool LeadsBack(const std::string& link) {
  struct stat target, passed;
  if (stat(link.c_str(), &target) != 0) return false;
  for (std::string folder = ParentPath(link); stat(folder.c_str(), &passed) == 0;
       folder = ParentPath(folder)) {
    if (target.st_dev == passed.st_dev && target.st_ino == passed.st_ino) return true;
    if (folder == "/") break;
  }
  return false;
}

}  // namespace

void LocalDisk::OnOption(const std::string& key, const std::string& value) {
  if (key == "root_path" && !value.empty()) root_path_ = value;
}

platform::UniqueFd LocalDisk::Find(const std::string& path) const {
  const std::string root = GetPath(root_path_);
  const bool is_below = path == root || path.starts_with(root == "/" ? root : root + '/');
  return is_below ? platform::OpenBelow(root, path.substr(root.size()))
                  : platform::OpenBelow("/", path);
}

LocalDisk::Place LocalDisk::Reach(const std::string& path) const {
  if (path == GetPath(root_path_)) return {{}, path};
  Place place{Find(ParentPath(path))};
  if (place.folder) place.path = JoinPath(platform::PathOf(place.folder), get_file_name(path));
  return place;
}

LocalDisk::Place LocalDisk::ReachToRead(const std::string& path) const {
  Place place{Find(path)};
  if (place.folder) place.path = platform::PathOf(place.folder);
  return place;
}

LocalDisk::Place LocalDisk::ReachFile(const std::string& path) const {
  Place file = ReachToRead(path);
  if (!file.path.empty() || errno != EACCES) return file;
  const Place link = Reach(path);
  if (!link.folder) return {};
  file.folder.reset(open(link.path.c_str(), O_PATH | O_CLOEXEC));
  if (!file.folder) return {};
  if (IsOpenToItsMaker(link.path, link.folder, file.folder))
    file.path = platform::PathOf(file.folder);
  errno = EACCES;
  return file;
}

void LocalDisk::ShowAsFileUnlessSafe(const std::string& link, _FS_FILE_V2& record) const {
  const bool is_folder = record.attr & kAttrFolder;
  if (is_folder ? !LeadsBack(link) && !IsAnothers(link) : !ReachFile(link).path.empty()) return;
  record.attr = kAttrFile;
  // An empty one would be copied without an error.
  struct stat status;
  record.size = lstat(link.c_str(), &status) == 0 ? status.st_size : 1;
}

AERROR LocalDisk::GetUserInfo(char* buf, int* len) {
  char host[HOST_NAME_MAX + 1] = {};
  const std::string user = OrEmpty(getenv("USER"));
  return CopyText(gethostname(host, HOST_NAME_MAX) == 0 ? JoinPath(host, user) : user, buf, len);
}

AERROR LocalDisk::GetCredential(char* buf, int* len) {
  const AERROR result = CopyText("", buf, len);
  return result == AERROR::SUCCESS ? WriteConfiguration("pid", GetPID().c_str()) : result;
}

AERROR LocalDisk::GetRootID(char* buf, int* len) { return CopyText(root_path_, buf, len); }

AERROR LocalDisk::GetQuota(unsigned long long* total, unsigned long long* used) {
  if (root_path_ == "/") return AERROR::SUCCESS;
  const auto space = platform::GetDiskSpace(root_path_);
  if (!space) return AERROR::ACCESS_DENIED;
  if (total) *total = space->total;
  if (used) *used = space->total - space->available;
  return AERROR::SUCCESS;
}

AERROR LocalDisk::GetFileList(const char* id, IFileList* sink, char**) {
  if (!id || !sink) return AERROR::INVALID_PARAMETER;
  const std::string path = GetPath(id);
  const Place place = ReachToRead(path);
  if (place.path.empty()) return LookUpError(errno);
  DIR* folder = opendir(place.path.c_str());
  if (!folder) return LookUpError(errno);
  const ScopeExit close_folder([&] { closedir(folder); });
  while (true) {
    errno = 0;
    const dirent* entry = readdir(folder);
    if (!entry) return errno ? AERROR::FAILED : AERROR::SUCCESS;
    if (!IsPlainName(entry->d_name) || UploadTarget::IsDraftName(entry->d_name)) continue;
    _FS_FILE_V2 record;
    record.name = entry->d_name;
    record.parents = {id};
    // What went meanwhile and links that lead nowhere are left out. Leaving out anything else would
    // tell the drive that it was deleted.
    const AERROR result = FillData(id, &record);
    if (result == AERROR::SUCCESS) {
      const std::string item = JoinPath(path, record.name);
      if (IsLink(item)) {
        if (record.attr & kAttrFolder) MarkAsLink(record);
        ShowAsFileUnlessSafe(item, record);
      }
      sink->AddFile(&record);
    } else if (result != AERROR::FILE_NOT_FOUND && !IsLink(JoinPath(path, record.name))) {
      return result;
    }
  }
}

AERROR LocalDisk::GetFileInfo(const char* id, _FS_FILE_V2* out, char**) {
  if (!id || !*id || !out) return AERROR::INVALID_PARAMETER;
  const std::string path = GetPath(id);
  const bool is_inside = path != GetPath(root_path_);
  if (is_inside && ReachToRead(ParentPath(path)).path.empty()) return LookUpError(errno);
  _FS_FILE_V2 record = *out;
  record.name = get_file_name(path);
  if (const AERROR result = FillData(ParentPath(path), &record)) return result;
  if (is_inside && IsLink(path)) ShowAsFileUnlessSafe(path, record);
  record.id = id;  // As it was spelled, or the drive would take it for another item.
  if (path == "/") record.name = path;
  *out = std::move(record);
  return AERROR::SUCCESS;
}

AERROR LocalDisk::Move(const char* id, const char* folder, _FS_FILE_V2* record, char**) {
  if (!id || !folder || !record) return AERROR::INVALID_PARAMETER;
  if (!IsPlainName(record->name)) return AERROR::INVALID_NAME;
  const std::string old_path = GetPath(id), new_path = JoinPath(GetPath(folder), record->name);
  const Place from = Reach(old_path);
  if (from.path.empty()) return LookUpError(errno);
  const Place to = Reach(new_path);
  if (to.path.empty()) return LookUpError(errno);
  if (const AERROR result = CheckItem(from.path)) return result;
  const int error = old_path == new_path ? 0 : platform::RenameWithoutReplacing(from.path, to.path);
  if (error != 0) return error == EEXIST ? AERROR::ALREADY_EXISTS : AERROR::ACCESS_DENIED;
  // The move is done even if the item can't be looked at in its new place.
  if (FillData(folder, record) != AERROR::SUCCESS) record->id = JoinPath(folder, record->name);
  return AERROR::SUCCESS;
}

AERROR LocalDisk::CreateDirectory(const char* parent, _FS_FILE_V2* record, char**) {
  if (!parent || !record) return AERROR::INVALID_PARAMETER;
  if (!IsPlainName(record->name)) return AERROR::INVALID_NAME;
  if (const AERROR result = CheckItem(GetPath(parent))) return result;
  const Place place = Reach(JoinPath(GetPath(parent), record->name));
  if (place.path.empty()) return LookUpError(errno);
  if (mkdir(place.path.c_str(), 0755) != 0 && errno != EEXIST) {
    return AERROR::ACCESS_DENIED;
  }
  _FS_FILE_V2 made = *record;
  if (const AERROR result = FillData(parent, &made)) return result;
  if (!(made.attr & kAttrFolder)) return AERROR::ALREADY_EXISTS;
  *record = std::move(made);
  return AERROR::SUCCESS;
}

AERROR LocalDisk::Delete(_FS_FILE_V2* record, char**) {
  if (!record) return AERROR::INVALID_PARAMETER;
  const Place place = Reach(GetPath(record->id));
  const std::string& path = place.path;
  if (path.empty()) return LookUpError(errno);
  if (const AERROR result = CheckItem(path)) return result;
  if (remove(path.c_str()) == 0) return AERROR::SUCCESS;
  const bool emptied = errno == ENOTEMPTY && UploadTarget::RemoveAbandonedDrafts(path);
  return emptied && rmdir(path.c_str()) == 0 ? AERROR::SUCCESS : AERROR::ACCESS_DENIED;
}

AERROR LocalDisk::SetFileTime(const char* id, const char*, const char* atime, const char* mtime,
                              _FS_FILE_V2*, char**) {
  if (!id) return AERROR::INVALID_PARAMETER;
  const platform::UniqueFd item = Find(GetPath(id));
  if (!item) return LookUpError(errno);
  const std::string path = platform::PathOf(item);
  if (const AERROR result = CheckItem(path)) return result;
  const timespec times[] = {TimeOrOmitted(atime), TimeOrOmitted(mtime)};
  return utimensat(AT_FDCWD, path.c_str(), times, 0) == 0 ? AERROR::SUCCESS : AERROR::ACCESS_DENIED;
}

}  // namespace LOCALDISK
