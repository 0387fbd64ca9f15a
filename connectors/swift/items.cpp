// Creating folders, and deleting.
#include <algorithm>
#include <set>

#include "common/folder_content.h"
#include "common/log.h"
#include "common/path.h"
#include "connectors/swift/swift.h"

namespace SWIFT {
namespace {

bool HasFolderWithoutPlaceholder(const std::string& top, const std::vector<StoredObject>& objects) {
  std::set<std::string> shown = {top};
  for (const StoredObject& object : objects) {
    if (object.marker && !object.path.ends_with('/')) shown.insert(object.path + "/");
  }
  return std::ranges::any_of(objects, [&](const StoredObject& object) {
    return !shown.contains(ParentPath(object.path) + "/");
  });
}

}  // namespace

AERROR Swift::CreateDirectory(const char* parent, _FS_FILE_V2* record, char** /*msg*/) {
  if (!parent || !record) return AERROR::INVALID_PARAMETER;
  if (const AERROR result = session_.RenewIfDue(); result != AERROR::SUCCESS) return result;
  TS_LOG(DEBUG, kLogProtocol, "%s id [%s] file: name [%s]", __func__, parent, record->name.c_str());
  const std::optional<std::string> path = PathIn(parent, record->name);
  if (!path) return AERROR::INVALID_NAME;

  _CURLRTN answer;
  if (const AERROR result = MakeFolder(*path, answer); result != AERROR::SUCCESS) return result;
  const std::string time = LastModified(answer);
  if (time.empty()) return LookUp(*path, Kind::kFolder, record);  // as for a new container
  DescribeFolder(*path, time, record);
  return AERROR::SUCCESS;
}

// A container or a placeholder; one that exists is as good. ALREADY_EXISTS when a file has the
// name.
AERROR Swift::MakeFolder(const std::string& path, _CURLRTN& answer) {
  Request put = {"PUT", path, {}, {{"Content-Type", kDirectoryType}}};
  if (IsObject(path)) put.headers.emplace("If-None-Match", "*");
  AERROR result = Ask("CreateDirectory", put, &answer);
  if (answer.status == http::kPreconditionFailed) {
    result = Ask("CreateDirectory", {"HEAD", path}, &answer);
    const bool file = result == AERROR::SUCCESS && !IsPlaceholder(answer) && !path.ends_with('/');
    if (file) return AERROR::ALREADY_EXISTS;
  }
  return NotFoundAsFailure(result);
}

AERROR Swift::Delete(_FS_FILE_V2* record, char** /*msg*/) {
  if (!record) return AERROR::INVALID_PARAMETER;
  if (const AERROR result = session_.RenewIfDue(); result != AERROR::SUCCESS) return result;
  TS_LOG(DEBUG, kLogProtocol, "%s id [%s]", __func__, record->id.c_str());
  const std::string path = PathOf(record->id);
  if (path.empty()) return AERROR::ACCESS_DENIED;
  return record->id.ends_with('/') || !IsObject(path) ? DeleteEmptyFolder(path)
                                                      : DeleteObject(path);
}

AERROR Swift::DeleteDirectory(_FS_FILE_V2* record, char** /*msg*/) {
  if (!record) return AERROR::INVALID_PARAMETER;
  if (const AERROR result = session_.RenewIfDue(); result != AERROR::SUCCESS) return result;
  TS_LOG(DEBUG, kLogProtocol, "%s id [%s]", __func__, record->id.c_str());
  const std::string path = PathOf(record->id);
  if (path.empty()) return AERROR::ACCESS_DENIED;

  ObjectStore store;
  store.list = [this](const std::string& prefix, std::vector<StoredObject>& objects) {
    const AERROR result = ListTree(prefix, objects);
    // Listings then hide such folders: nobody means to delete what they have never seen.
    const bool hides_some = !process_subdir_ && HasFolderWithoutPlaceholder(prefix, objects);
    return result == AERROR::SUCCESS && hides_some ? AERROR::DIR_NOT_EMPTY : result;
  };
  store.remove = [this](const StoredObject& object) {
    return object.marker ? Ask("_Delete", {"DELETE", object.path}) : DeleteObject(object.path);
  };
  const AERROR emptied = DeleteTree(store, FolderId(path), GoesWithContent(*record));
  if (emptied != AERROR::SUCCESS) return emptied;
  const AERROR result = DeleteEmptyFolder(path);
  return result == AERROR::FILE_NOT_FOUND ? AERROR::SUCCESS : result;
}

// The manifest goes first, so that no file is ever left without its segments.
AERROR Swift::DeleteObject(const std::string& path) {
  Segments segments;
  AERROR result = segments_.Find(path, segments);
  if (result == AERROR::RETRY) return result;
  const bool was_there = result == AERROR::SUCCESS;
  if (was_there || result == AERROR::FILE_READ_FAILED) {
    result = Ask("_Delete", {"DELETE", path});
  }
  // Perhaps only the answer was lost. Nobody would look for the segments later.
  if (result == AERROR::RETRY && Ask("_Delete", {"HEAD", path}) == AERROR::FILE_NOT_FOUND)
    result = AERROR::FILE_NOT_FOUND;
  if (was_there && result == AERROR::FILE_NOT_FOUND) result = AERROR::SUCCESS;
  if (result == AERROR::SUCCESS) segments_.Release(segments);
  return result;
}

// The container or placeholder at `path`. A file of the folder's name is not the folder's.
AERROR Swift::DeleteEmptyFolder(const std::string& path) {
  if (IsObject(path)) {
    _CURLRTN answer;
    const AERROR result = Ask("_Delete", {"HEAD", path}, &answer);
    if (result != AERROR::SUCCESS) return result;
    if (!IsPlaceholder(answer)) return AERROR::FILE_NOT_FOUND;
  }
  return Ask("_Delete", {"DELETE", path});
}

}  // namespace SWIFT
