// The server cannot rename: it copies an object, and the source is deleted afterwards.
#include "common/log.h"
#include "common/text.h"
#include "connectors/swift/swift.h"

namespace SWIFT {

AERROR Swift::Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) {
  return record && (record->attr & kAttrFolder) ? MoveDir(id, folder, record, msg)
                                                : Move(id, folder, record, msg);
}

AERROR Swift::Move(const char* id, const char* folder, _FS_FILE_V2* record, char** /*msg*/) {
  if (!id || !folder || !record) return AERROR::INVALID_PARAMETER;
  if (const AERROR result = session_.RenewIfDue(); result != AERROR::SUCCESS) return result;
  const std::string from = PathOf(id);
  const std::optional<std::string> to = PathIn(folder, record->name);
  if (!to) return AERROR::INVALID_NAME;
  if (!IsObject(from) || !IsObject(*to)) return AERROR::ACCESS_DENIED;
  if (from != *to) {
    const AERROR result = MoveInternal(from, *to);
    if (result != AERROR::SUCCESS) return result;
    if (LookUp(*to, Kind::kFile, record) != AERROR::SUCCESS) {
      TS_LOG(WARNING, kLogProtocol, "%s [%s] is moved, but its new time is not known", __func__,
             to->c_str());
    }
  }
  record->id = *to;
  return AERROR::SUCCESS;
}

// Which another content changes; empty for a folder's placeholder. What is joined from other
// objects or links to one is itself empty, as many files are.
AERROR Swift::FindVersion(const std::string& path, std::string& version) {
  _CURLRTN answer;
  const AERROR found = Ask("Move", {"HEAD", path, ObjectItself(), Newest()}, &answer);
  version.clear();
  if (found != AERROR::SUCCESS || IsPlaceholder(answer)) return found;
  for (const char* header : {"ETag", "X-Object-Manifest", "X-Symlink-Target"}) {
    version += answer.Header(header) + "\n";
  }
  return found;
}

// ALREADY_EXISTS when somebody else's file has the name. `segments` receives those that both share.
AERROR Swift::CopyObject(const StoredObject& source, const std::string& to, Segments& segments) {
  // A copy takes no condition for the name that it gets. What has the name is our own copy if the
  // answer to an earlier attempt was lost.
  std::string taken;
  const AERROR look = FindVersion(to, taken);
  const bool is_copied = !taken.empty() && taken == source.version;
  if (look == AERROR::SUCCESS && !is_copied) return AERROR::ALREADY_EXISTS;
  if (look != AERROR::SUCCESS && look != AERROR::FILE_NOT_FOUND) return look;
  const std::string& from = source.path;
  if (const AERROR found = segments_.Find(from, segments); found != AERROR::SUCCESS) return found;
  if (const AERROR noted = segments_.Share(segments, from, to); noted != AERROR::SUCCESS) {
    return noted;
  }

  // Of a large object only the manifest is copied: joined, it might be too large for the server.
  const Request put = {
      "PUT", to, ObjectItself(), {{"X-Copy-From", "/" + URLEncode(from, /*encode_slash=*/false)}}};
  const auto copy = [&](CURLImpl& curl) {
    Prepare(curl, put);
    curl.ExpectLateAnswer();
    return curl.PerformPost({});
  };
  return Query<Backoff>("MoveInternal", copy);
}

// Fails when the source can't be deleted: the copy stays beside it. FILE_NOT_FOUND without a
// source, ALREADY_EXISTS when somebody else's file has the name.
AERROR Swift::MoveInternal(const std::string& from, const std::string& to) {
  TS_LOG(DEBUG, kLogProtocol, "%s src_path [%s] dst_path [%s]", __func__, from.c_str(), to.c_str());
  if (!IsObject(to)) return AERROR::ACCESS_DENIED;  // the server would make a container instead
  Segments segments;
  ObjectStore store;
  store.version = std::bind_front(&Swift::FindVersion, this);
  store.copy = [&](const StoredObject& source, const std::string& target) {
    return CopyObject(source, target, segments);
  };
  store.remove = [this](const StoredObject& object) {
    _CURLRTN answer;
    const AERROR result = Ask("_Delete", {"DELETE", object.path}, &answer);
    return http::ClassOf(answer.status) == http::k5xx ? AERROR::RETRY : result;
  };
  store.look_up = [this](const StoredObject& object) {
    return Ask("_Delete", {"HEAD", object.path, ObjectItself(), Newest()});
  };
  const AERROR result = MoveObject(store, {from}, to);
  if (result == AERROR::SUCCESS) segments_.Unshare(segments, to);
  return result;
}

AERROR Swift::MoveDir(const char* id, const char* folder, _FS_FILE_V2* record, char** /*msg*/) {
  if (!id || !folder || !record) return AERROR::INVALID_PARAMETER;
  if (const AERROR result = session_.RenewIfDue(); result != AERROR::SUCCESS) return result;
  TS_LOG(DEBUG, kLogProtocol, "%s id [%s], target [%s] file->filename[%s]", __func__, id, folder,
         record->name.c_str());
  if (!allow_move_) {
    TS_LOG(WARNING, kLogProtocol, "%s move not allowed by user", __func__);
    return AERROR::ACCESS_DENIED;
  }
  const std::string from = PathOf(id);
  const std::optional<std::string> to = PathIn(folder, record->name);
  if (!to) return AERROR::INVALID_NAME;
  if (from.empty()) return AERROR::ACCESS_DENIED;
  if (from == *to) {
    DescribeFolder(from, {}, record);
    return AERROR::SUCCESS;
  }
  if (const AERROR result = MoveContent(from, *to); result != AERROR::SUCCESS) return result;
  const AERROR removed = DeleteEmptyFolder(from);
  if (removed != AERROR::SUCCESS && removed != AERROR::FILE_NOT_FOUND) return removed;
  return LookUp(*to, Kind::kFolder, record);
}

// Makes the folder `to` and moves all that lies below `from` into it.
AERROR Swift::MoveContent(const std::string& from, const std::string& to) {
  _CURLRTN unused;
  ObjectStore store;
  store.list = [&](const std::string& prefix, std::vector<StoredObject>& objects) {
    const AERROR listed = ListTree(prefix, objects);
    return listed == AERROR::SUCCESS ? MakeFolder(to, unused) : listed;
  };
  // MoveInternal does both steps for a file, because the care for its segments spans them.
  store.copy = [&](const StoredObject& source, const std::string& target) {
    return source.marker ? MakeFolder(target, unused) : MoveInternal(source.path, target);
  };
  store.remove = [this](const StoredObject& object) {
    return object.marker ? Ask("_Delete", {"DELETE", object.path}) : AERROR::SUCCESS;
  };
  store.look_up = [this](const StoredObject& object) {
    return Ask("MoveDir", {"HEAD", object.path, ObjectItself()});
  };
  return MoveTree(store, FolderId(from), FolderId(to));
}

}  // namespace SWIFT
