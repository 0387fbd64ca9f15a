// Content that exists only in the cache: the record that outlives a crash, and the copy that
// outlives an unmount.
#include <climits>

#include "common/log.h"
#include "common/protocol_call.h"
#include "filesystem/keep/keep_store.h"
#include "filesystem/uploads/transfer.h"

namespace {

// How far the server's clock may lag behind ours for an item to count as written by a cut upload.
constexpr time_t kClockToleranceSeconds = 120;

}  // namespace

void FileUpload::SetUnmodified() {
  std::lock_guard lock(content_lock_);
  unsent_.Drop();  // First: once the mark is gone the cache may punch holes into the linked file.
  FileState::SetUnmodified();
}

void FileUpload::HoldContentForUpload() {
  SetModified();
  // Without an object the upload fails and reports that.
  static_cast<void>(OpenCache(kCacheWrite));
}

bool FileUpload::IsContentCached() {
  const std::shared_ptr<ICacheObj> object = GetCacheObject();
  return object && object->IsComplete();
}

std::string FileUpload::CompleteCacheFile() {
  char path[PATH_MAX];
  const std::shared_ptr<ICacheObj> object = GetCacheObject();
  return object && object->GetCompleteFilePath(path, sizeof path) ? path : "";
}

bool FileUpload::IsWorthKeeping() {
  return !IsFolder() && IsModified() && !unlinked_ && GetState() != FILE_STATE::DELETE_PENDING &&
         kept_version_ != content_version_ && IsCacheOpened();
}

bool FileUpload::RecordUnsent() {
  std::lock_guard lock(content_lock_);
  if (!IsWorthKeeping()) return true;
  // A refusal is logged, and costs only the protection against a crash.
  return unsent_.Write({.path = "/" + BuildPath('/'),
                        .server_id = SnapshotId(),
                        .size = Size(),
                        .cache_file = CompleteCacheFile()});
}

void FileUpload::RefreshUnsentRecord() {
  if (unsent_.Exists()) RecordUnsent();
  spool_.RetargetAheadRecord();
}

void FileUpload::KeepOutstandingUploads() {
  if (!tskeep::IsConfigured() || OutstandingUploadKind() == kNoUpload) return;
  cut_by_unmount_ = true;
  KeepContent("UNMOUNT-CUT-UPLOAD", "tessara3#1245");
}

void FileUpload::KeepUnsavedOnUnmount() {
  if (tskeep::IsConfigured()) KeepContent("UNMOUNT-KEEP-UNSAVED", "tessara3#1348");
}

void FileUpload::KeepContent(const char* tag, const char* case_reference) {
  if (!IsWorthKeeping()) return;
  RecordUnsent();  // Should the copy fail, or this process be ended, the next start tries again.

  const unsigned long long version = content_version_;
  const _FS_FILE_V2 item = SnapshotData();
  const std::string path = "/" + BuildPath('/');
  const auto write_copy = [&](const std::string& target) {
    return SaveCacheToFile(nullptr, &item, target);
  };
  std::string reason;
  const std::string kept =
      tskeep::Keep(path, item.size, item.id.empty(), CompleteCacheFile(), write_copy, &reason);
  if (!kept.empty()) {
    std::lock_guard lock(content_lock_);
    kept_version_ = version;
    if (version == content_version_) unsent_.Drop();
  }
  TS_LOG_AT(kept.empty() ? LOGLEVEL::ERROR : LOGLEVEL::WARNING, kLogFileSystem,
            "%s path=%s size=%lld id=%s new=%d kept=%s%s (%s)", tag, path.c_str(), item.size,
            item.id.c_str(), item.id.empty(), kept.empty() ? "NO -- " : kept.c_str(),
            reason.c_str(), case_reference);
}

// Finds out, and notes in the keep folder, what an upload that the unmount cut has left behind.
void FileUpload::SettleCutPut(IProtocol_V2& protocol, const Transfer& transfer,
                              const _FS_FILE_V2& item, time_t start) {
  const std::string path = "/" + transfer.path;
  const long long sent = transfer.handle->position;
  const auto note = [&](const char* outcome, long long server_size, const char* why) {
    tskeep::NoteServer(path, outcome, server_size, sent);
    TS_LOG(WARNING, kLogFileSystem,
           "UNMOUNT-CUT-SERVER path=%s size=%lld sent=%lld -- %s (tessara3#1245)", path.c_str(),
           server_size, sent, why);
  };
  if (!transfer.item.id.empty()) {
    return note("may_be_cut", -1,
                "an overwrite was cut; the server copy may be truncated, left alone");
  }
  _FS_FILE_V2 written = item;
  if (written.id.empty()) written.id = transfer.server_id;
  if (written.id.empty()) return note("left", -1, "cannot locate what the cut PUT wrote");

  _FS_FILE_V2 found;
  const AERROR lookup = LookUpItem(protocol, written.id, item, &found);
  if (IsNotFound(lookup)) return tskeep::NoteServer(path, "none", -1, sent);
  if (lookup != AERROR::SUCCESS) return note("left", -1, "not clearly this PUT's, left");
  const time_t mtime = RFC3339ToStatTime(ServerToLocalTime(found.mtime), StatTimesAreLocal());
  if (mtime <= 0) {
    return note("unknown", -1,
                "the server gave no size or time, cannot tell what is left, left alone");
  }
  if ((found.attr & kAttrFolder) || found.size > sent || mtime + kClockToleranceSeconds < start) {
    return note("left", found.size, "not clearly this PUT's, left");
  }
  // Only the answer may have been cut off; and without a kept copy even a part is worth having.
  if (found.size >= transfer.item.size || kept_version_ != content_version_) {
    return note("left", found.size, "complete, or the only copy, left");
  }
  const bool deleted = CallProtocol(protocol, nullptr, [&](char** msg) {
                         return protocol.Delete(&written, msg);
                       }) == AERROR::SUCCESS;
  note(deleted ? "deleted" : "left", found.size,
       deleted ? "the cut PUT's truncated new file: deleted"
               : "the cut PUT's truncated new file: delete failed");
}
