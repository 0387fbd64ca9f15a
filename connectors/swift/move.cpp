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

// A copy takes no condition for the name that it gets. What has the name is our own copy if the
// answer to an earlier attempt was lost.
AERROR Swift::CheckNewName(const std::string& from, const std::string& to) {
  bool is_copied = false;
  const AERROR found = CompareCopy(from, to, is_copied);
  if (found == AERROR::FILE_NOT_FOUND) return AERROR::SUCCESS;
  return found == AERROR::SUCCESS && !is_copied ? AERROR::ALREADY_EXISTS : found;
}

// FILE_NOT_FOUND when nothing has the name `to`.
AERROR Swift::CompareCopy(const std::string& from, const std::string& to, bool& is_same) {
  _CURLRTN source, target;
  const AERROR found = Ask("Move", {"HEAD", to, ObjectItself(), Newest()}, &target);
  if (found != AERROR::SUCCESS) return found;
  // What is joined from other objects or links to one is itself empty, as many files are.
  const auto is_alike = [&](const char* header) {
    return source.Header(header) == target.Header(header);
  };
  is_same = false;
  if (IsPlaceholder(target)) return found;
  const AERROR asked = Ask("Move", {"HEAD", from, ObjectItself(), Newest()}, &source);
  if (asked == AERROR::RETRY) return asked;
  is_same = asked == AERROR::SUCCESS && is_alike("ETag") && is_alike("X-Object-Manifest") &&
            is_alike("X-Symlink-Target");
  return found;
}

// Fails when the source can't be deleted: the copy stays beside it. FILE_NOT_FOUND without a
// source, ALREADY_EXISTS when somebody else's file has the name.
AERROR Swift::MoveInternal(const std::string& from, const std::string& to) {
  TS_LOG(DEBUG, kLogProtocol, "%s src_path [%s] dst_path [%s]", __func__, from.c_str(), to.c_str());
  if (!IsObject(to)) return AERROR::ACCESS_DENIED;  // the server would make a container instead
  if (const AERROR refusal = CheckNewName(from, to); refusal != AERROR::SUCCESS) return refusal;
  Segments segments;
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
  const platform::TimePoint begun = platform::Now();
  const AERROR copied = Query<Backoff>(__func__, copy, {{http::k2xx, CheckChanged}});
  if (copied != AERROR::SUCCESS) return copied;

  const auto remove_source = [&] {
    const AERROR result = Ask("_Delete", {"DELETE", from});
    return result == AERROR::FILE_NOT_FOUND ? AERROR::SUCCESS : result;
  };
  const auto is_same = [&, same = false]() mutable {
    return CompareCopy(from, to, same) == AERROR::SUCCESS && same;
  };
  AERROR removed = RemoveCopied(begun, remove_source, is_same);
  if (removed != AERROR::SUCCESS && removed != AERROR::TIMEDOUT)
    removed = RemoveCopied(begun, remove_source, is_same);
  // Perhaps only the answer was lost.
  if (removed == AERROR::TIMEDOUT &&
      Ask("_Delete", {"HEAD", from, ObjectItself(), Newest()}) == AERROR::FILE_NOT_FOUND)
    removed = AERROR::SUCCESS;
  if (removed == AERROR::SUCCESS) {
    segments_.Unshare(segments, to);
  } else {
    TS_LOG(ERROR, kLogProtocol, "%s [%s] is copied, but stays too", __func__, from.c_str());
  }
  return removed;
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
