// Reading, writing and truncating a file through its cache object.
#include <algorithm>
#include <limits>

#include "common/log.h"
#include "filesystem/base/interruptible_wait.h"
#include "filesystem/base/wait_budget.h"
#include "filesystem/item/open_lookup.h"
#include "filesystem/item/transfer_adapters.h"
#include "filesystem/operations/file_operation.h"
#include "filesystem/uploads/upload_hold.h"
#include "platform/tsfuse.h"

namespace {

// A read or change begins anew when a newer version has replaced the cache object meanwhile.
constexpr int kAttempts = 4;
constexpr long long kAllRemains = std::numeric_limits<long long>::max();

// A server that has kept a read waiting for so long in vain would do so again at once. But the
// kernel asks several times for one read of a program.
constexpr long long kLongWaitMs = 5000;
constexpr long long kKernelAsksAgainMs = 1000;

long long SteadyNowMs() {
  const auto now = std::chrono::steady_clock::now().time_since_epoch();
  return std::chrono::duration_cast<std::chrono::milliseconds>(now).count();
}

}  // namespace

AERROR FileOperation::ReadFile(_FS_HANDLE_EXT* raw_handle, char* buffer, unsigned long long length,
                               unsigned long long* done, long long offset) {
  if (done) *done = 0;
  const std::shared_ptr<_FS_HANDLE_EXT> handle = GetHandle(raw_handle);
  if (!handle) {
    TS_LOG(ERROR, kLogFileSystem, "%s: Invalid handle : Unknown handle", __func__);
    return AERROR::INVALID_HANDLE;
  }
  const long long began_ms = SteadyNowMs();
  if (began_ms < handle->silent_until_ms) return AERROR::TIMEDOUT;
  _READDATA request{.buffer = buffer,
                    .offset = offset,
                    .length = static_cast<long long>(length),
                    .handle = handle};
  AERROR result = AwaitWord([&] {
    request.wait_budget_ms = GetConfig().readtimeout;
    return ReadOneVersion(handle, request);
  });
  if (result == AERROR::INVALID_HANDLE || OpenLookup::IsRefusal(result))
    result = AERROR::FILE_READ_FAILED;
  if (result == AERROR::SUCCESS && done) *done = request.length;
  if (result == AERROR::SUCCESS || result == AERROR::HANDLE_EOF) return result;
  if (const long long now_ms = SteadyNowMs(); now_ms - began_ms >= kLongWaitMs) {
    handle->silent_until_ms = now_ms + kKernelAsksAgainMs;
  }
  ReportFailedFetch(*handle, result);
  return result;
}

// Cuts the request's length to the file. INVALID_HANDLE: the version that it has opened is gone.
AERROR FileOperation::ReadOneVersion(const std::shared_ptr<_FS_HANDLE_EXT>& handle,
                                     _READDATA& request) {
  const _READDATA asked = request;
  for (int attempt = 0; attempt < kAttempts && !handle->stale; ++attempt) {
    const std::shared_ptr<ICacheObj> object = GetCacheObject();
    request = asked;
    request.file_size = Size();
    request.length = std::min(asked.length, request.file_size - asked.offset);
    AERROR result =
        request.length > 0 ? ReadOnce(handle, object.get(), request) : AERROR::HANDLE_EOF;

    // No byte is handed on that the server has refused to this handle's open.
    if (handle->lookup && AwaitRefusal(*handle->lookup) != AERROR::SUCCESS) break;
    if (result == AERROR::SUCCESS && HoldsUnconfirmedBytes()) {
      result = ConfirmVersion(kNoTimeLimit, [&] { return !handle->IsOpened(); });
    }
    if (result == AERROR::SUCCESS) {
      const bool ends = request.offset + request.length == request.file_size && handle->has_read;
      ConfirmWholeRead(object.get(), ends || handle->reads_past_cache);
    }
    // The record may have a new version's size already, and the handle not be stale yet.
    if (result == AERROR::SUCCESS || result == AERROR::HANDLE_EOF) AwaitMerges();
    if (object != GetCacheObject() || handle->stale) continue;
    if (result == AERROR::SUCCESS) {
      handle->has_read = true;
      NoteContentSeen();
      // Another version that comes from now on makes the handle stale.
      if (object == GetCacheObject() && !handle->stale) return result;
      continue;
    }
    std::lock_guard lock(use().change_lock);  // A truncation may be half done.
    if (Size() == request.file_size) return result;
  }
  return handle->stale ? AERROR::INVALID_HANDLE : AERROR::FILE_READ_FAILED;
}

// Once for a handle, since the kernel asks several times for one read of a program.
void FileOperation::ReportFailedFetch(_FS_HANDLE_EXT& handle, AERROR result) {
  const std::optional<std::string> message = TakeFetchFailure();
  if (message && handle.IsOpened() && !handle.stale && !handle.failure_told.exchange(true)) {
    ReportError(FS_EVENT::kRead, result, *message);
  }
}

// All of the request or a failure: the kernel would take a short answer for the end of the file.
AERROR FileOperation::ReadOnce(const std::shared_ptr<_FS_HANDLE_EXT>& handle, ICacheObj* object,
                               _READDATA& request) {
  const bool on_server = HasServerId() && !IsOfflineOnly();
  if (object) {
    request.fetch = on_server ? this : nullptr;
    request.flags = server().reads_whole_files ? _READDATA::kWholeFile : 0u;
    const long long began_ms = SteadyNowMs();
    const AERROR result = object->Read(&request);
    if (result == AERROR::SUCCESS) {
      if (request.done == request.length) return result;
      TS_LOG(ERROR, kLogFileSystem,
             "ReadFile: cache is shorter than FileSize - %s(%s), offset: %lld, length: %lld, cache "
             "read: %lld, FileSize: %lld - failing the read",
             SnapshotFilename().c_str(), SnapshotId().c_str(), request.offset, request.length,
             request.done, request.file_size);
      return AERROR::FILE_READ_FAILED;
    }
    // Any other failure is the server's, which would only fail again.
    const bool waited_in_vain = SteadyNowMs() - began_ms >= kLongWaitMs;
    if (result != AERROR::FILE_READ_FAILED || waited_in_vain) return result;
  }

  // The cache can't hold it. The server's bytes will do only if they are this file's.
  if (!on_server || IsModified()) return AERROR::FILE_READ_FAILED;
  handle->reads_past_cache = true;
  FetchToBuffer sink(request.buffer, request.offset, request.length);
  const AERROR result = Fetch(request.offset, request.length, handle, &sink);
  if (result != AERROR::SUCCESS) return result;
  return sink.GetTotalWritten() == request.length ? result : AERROR::FILE_READ_FAILED;
}

AERROR FileOperation::WriteFile(_FS_HANDLE_EXT* raw_handle, const char* buffer,
                                unsigned long long length, unsigned long long* done,
                                long long offset) {
  if (done) *done = 0;
  const std::shared_ptr<_FS_HANDLE_EXT> handle = GetHandle(raw_handle);
  if (!handle || !handle->IsOpened()) {
    TS_LOG(ERROR, kLogFileSystem, "%s: Invalid handle : Unknown handle", __func__);
    return AERROR::INVALID_HANDLE;
  }

  const _WRITEDATA request{.buffer = buffer,
                           .offset = offset,
                           .length = static_cast<long long>(length),
                           .handle = handle};
  std::optional<AERROR> result = observer().OnWrite(request);
  if (!result) {
    const Change change{__func__, *handle, kAllRemains};
    result = ChangeContent(change, [&] { return WriteToCache(request); });
  }
  if (result == AERROR::SUCCESS) handle->has_written = true;
  if (result == AERROR::SUCCESS && done) *done = length;
  if (result != AERROR::SUCCESS) {
    if (!handle->stale) NoteRefusedWrite(request, *result);
    // The kernel has put the bytes into its pages already, and would go on showing them.
    DO_NOTIFY(NE_UPDATECONTENT, BuildPath('/'));
  }
  return *result;
}

AERROR FileOperation::WriteToCache(_WRITEDATA request) {
  const std::shared_ptr<ICacheObj> object =
      OpenCache(kCacheWrite) == AERROR::SUCCESS ? GetCacheObject() : nullptr;
  if (!object) return AERROR::FILE_WRITE_FAILED;
  const long long size = Size();
  if (request.offset == kAppend) request.offset = size;
  request.file_size = std::max(size, request.offset + request.length);
  if (const AERROR refusal = object->Write(&request)) return refusal;
  if (use().emptied)
    use().emptied->missing.Remove({request.offset, request.offset + request.length});
  // Only now: a failed write must not leave a tail that was never written.
  EditData([&](_FS_FILE_EXT& data) { data.size = request.file_size; });
  return AERROR::SUCCESS;
}

AERROR FileOperation::WriteDuringUpload(_WRITEDATA& request, const std::function<AERROR()>& write) {
  std::lock_guard lock(use().change_lock);
  if (request.offset == kAppend) request.offset = Size();
  if (const AERROR result = write(); result != AERROR::SUCCESS) return result;
  EditData([&](_FS_FILE_EXT& data) {
    data.size = std::max(data.size, request.offset + request.length);
  });
  SetModified();
  NoteWrite();
  return AERROR::SUCCESS;
}

AERROR FileOperation::ftruncate(_FS_HANDLE_EXT& handle, long long size, bool by_name) {
  if (size < 0 || IsFolder()) return AERROR::INVALID_PARAMETER;
  // For `>` the kernel opens the file, and then empties it by its name. Who can't write it any more
  // must not have emptied it. A version that comes from now on makes `handle` stale as well.
  if (by_name && HasMissedVersion(handle)) return AERROR::FILE_WRITE_FAILED;
  const Change change{.operation = __func__,
                      .handle = handle,
                      .remaining = size,
                      .marks_modified = !HasDriveFeature(FF_MODIFIED_BY_WRITE)};
  // Another program's next save may come before the release of the last one.
  if (size == 0 && !handle.has_written) ConfirmContent();
  bool is_kept_aside = false;
  const AERROR result = ChangeContent(change, [&] {
    // Not what was written through the same handle: a database empties its journal, which would
    // undo what has been done since if it came back. And who begins with nothing loses nothing.
    is_kept_aside = size == 0 && (use().emptied || (Size() > 0 && !handle.has_written));
    if (is_kept_aside) return EmptyLocked();
    // Unlike a complete file, a fetched beginning may have been evicted again.
    const std::shared_ptr<ICacheObj> object = GetCacheObject();
    const bool evicted =
        object && HasServerId() && object->FillUpTo(size, nullptr, {}) != AERROR::SUCCESS;
    if (evicted) return AERROR::FILE_WRITE_FAILED;
    unsent().RecordBeforeCut(size);
    if (use().emptied) use().emptied->missing.Remove({size, kAnyFile.end});
    return TruncateCache(size);
  });
  if (!is_kept_aside) unsent().RefreshUnsentRecord();
  return result;
}

// After a crash, too, the former content counts until something else is confirmed.
AERROR FileOperation::EmptyLocked() {
  Use::Emptied emptied = use().emptied.value_or(
      Use::Emptied{.former_version = unsent().ContentVersion(), .former_size = Size()});
  if (const AERROR failure = unsent().EmptyContent(use().emptied.has_value())) return failure;
  emptied.follows_refusal =
      std::exchange(use().refused_process, {}) == platform::tsfuse::RequestingPid();
  emptied.missing = {};
  emptied.is_whole = false;
  use().emptied = emptied;
  return AERROR::SUCCESS;
}

void FileOperation::NoteRefusedWrite(const _WRITEDATA& request, AERROR refusal) {
  std::lock_guard lock(use().change_lock);
  if (!use().emptied) return;
  const long long begin = request.offset == kAppend ? Size() : request.offset;
  use().emptied->missing.Add({begin, begin + request.length});
  use().emptied->refusal = refusal;
  use().emptied->is_whole = false;
  use().refused_process = platform::tsfuse::RequestingPid();
}

AERROR FileOperation::SetEndOfFile(_FS_HANDLE_EXT* handle, long long size) {
  if (!handle || handle->kind != _FS_HANDLE::kWrite) return AERROR::ACCESS_DENIED;
  return ftruncate(*handle, size);
}

// Makes a change while no upload reads the content, and notes it.
AERROR FileOperation::ChangeContent(const Change& change, const std::function<AERROR()>& apply) {
  const UploadWaitBudget budget(GetConfig().upload_drain_timeout);
  const UploadHold hold(*this);
  bool abandoned = false;
  // An upload that this drops is queued again by the writer's close.
  jobs().WaitIfUploading(&abandoned, JobQueue::Changes::kContent);
  if (abandoned) {
    TS_LOG(ERROR, kLogFileSystem,
           "%s: upload still in flight past the drain budget - failing the write instead of "
           "spinning - %s(%s)",
           change.operation, SnapshotFilename().c_str(), SnapshotId().c_str());
    return AERROR::FILE_WRITE_FAILED;
  }

  for (int attempt = 0; attempt < kAttempts && !change.handle.stale; ++attempt) {
    const std::shared_ptr<ICacheObj> object = GetCacheObject();
    const AERROR prepared = PrepareForChange(change);
    if (prepared == AERROR::RETRY) continue;
    if (prepared != AERROR::SUCCESS) {
      ReportFailedFetch(change.handle, prepared);
      return prepared;
    }
    std::lock_guard lock(use().change_lock);
    if (object != GetCacheObject() || change.handle.stale) continue;
    if (const AERROR result = apply(); result != AERROR::SUCCESS) return result;
    if (change.marks_modified) SetModified();
    if (!IsOfflineOnly() && !IsUnlinked()) SetUploadState(UPLOAD_STATE::WAITING);
    NoteWrite();
    return AERROR::SUCCESS;
  }
  TS_LOG(ERROR, kLogFileSystem, "%s: %s has changed on the server since it was opened",
         change.operation, SnapshotFilename().c_str());
  return AERROR::FILE_WRITE_FAILED;
}

void FileOperation::NoteWrite() {
  unsent().NoteContentChanged();
  NoteContentSeen();
  ever_written_ = true;
  use().last_write_ms = SteadyNowMs();
  use().opened_unconfirmed_at = platform::TimePoint::min();  // What was read is gone.
  {
    // But who has missed somebody's version has missed what is made of it, too.
    std::lock_guard lock(use().open_lock);
    for (auto& [name, program] : use().programs) program.has_read &= program.opened != use().newest;
  }
  const std::string now = HasDriveFeature(FF_STAMP_WRITE_TIME) ? StatTimeToText(time(nullptr)) : "";
  EditData([&](_FS_FILE_EXT& data) {
    data.attr &= ~kAttrClearedByWrite;
    if (!now.empty()) data.mtime = now;
  });
}

bool FileOperation::ShouldNotifyExceededWriteCache(long long size, long long limit) {
  if (limit <= 0) return false;
  const bool exceeded = size >= limit;
  return !exceeded_write_cache_.exchange(exceeded) && exceeded;
}
