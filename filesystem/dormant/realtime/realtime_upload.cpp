#include "filesystem/dormant/realtime/realtime_upload.h"

#include <algorithm>
#include <thread>

#include "common/deadline.h"
#include "common/log.h"
#include "filesystem/base/interruptible_wait.h"
#include "filesystem/base/name_filter.h"
#include "filesystem/base/wait_budget.h"
#include "filesystem/dormant/realtime/realtime_buffer.h"

RealtimeUpload& RealtimeUpload::Of(FileOperation& node) {
  UploadObserver::maker = [](FileUpload& any) -> std::unique_ptr<UploadObserver> {
    return std::make_unique<RealtimeUpload>(static_cast<FileOperation&>(any));
  };
  return static_cast<RealtimeUpload&>(node.observer());
}

bool RealtimeUpload::AttachEvCache(std::shared_ptr<IRealtimeBuffer> buffer,
                                   std::shared_ptr<_FS_HANDLE_EXT> handle) {
  std::lock_guard lock(lock_);
  if (!buffer || !handle) return false;
  const auto abort = [buffer] { buffer->AbortUpload(); };
  if (!node_.jobs().BeginForeignUpload(std::move(handle), abort)) return false;
  buffer_ = std::move(buffer);
  tee_intact_ = node_.GetConfig().realtime_tee_cache != 0;
  return true;
}

std::shared_ptr<IRealtimeBuffer> RealtimeUpload::GetEvCache() {
  std::lock_guard lock(lock_);
  return buffer_;
}

void RealtimeUpload::ClearEvCache() {
  std::lock_guard lock(lock_);
  if (std::exchange(buffer_, nullptr)) node_.jobs().EndForeignUpload();
}

bool RealtimeUpload::DemoteRealtimeUpload() {
  std::lock_guard lock(lock_);
  if (!buffer_ || !tee_intact_) return false;
  node_.SetUploadState(UPLOAD_STATE::WAITING);
  buffer_.reset();
  node_.jobs().EndForeignUpload();
  return true;
}

std::optional<AERROR> RealtimeUpload::OnWrite(const _WRITEDATA& asked) {
  const std::shared_ptr<IRealtimeBuffer> buffer = GetEvCache();
  if (!buffer) return std::nullopt;
  _WRITEDATA request = asked;
  const auto& handle = static_cast<const _FS_HANDLE_EXT&>(*request.handle);
  const auto is = [this](UPLOAD_STATE state) { return node_.GetUploadState() == state; };
  // Such a program's second pass over the file: what has been sent can't be taken back.
  if (const auto filter = node_.GetFSFilter();
      request.offset == 0 && node_.Size() > 0 && filter && is(UPLOAD_STATE::UPLOADING) &&
      filter->IsRealtimeUploadProcess(handle.process.c_str())) {
    return AERROR::FAILED;
  }

  const UploadWaitBudget budget(node_.GetConfig().upload_drain_timeout);
  const long long limit = node_.GetConfig().realtime_buffer_limit;
  const auto is_full = [&] {
    const long long waiting = buffer->Unconsumed();  // An empty buffer takes a piece of any size.
    return limit > 0 && waiting > 0 && waiting + request.length > limit && GetEvCache() == buffer &&
           (is(UPLOAD_STATE::WAITING) || is(UPLOAD_STATE::UPLOADING));
  };
  AERROR result = WaitForReader(handle, is_full, "Write buffer cap");
  if (result != AERROR::SUCCESS) return result;
  if (GetEvCache() != buffer) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "WriteFile: %s(%s), offset: %lld - realtime upload was demoted while this write waited; "
           "continuing into the cache",
           node_.SnapshotFilename().c_str(), node_.SnapshotId().c_str(), request.offset);
    return std::nullopt;
  }

  result = WriteToBuffer(buffer, request);
  if (result != AERROR::SUCCESS) return result;
  // The last write answers for the whole upload. A transfer that has not started stands at -1.
  const auto must_wait = [&] {
    const long long position = handle.position;
    return is(UPLOAD_STATE::BUFFERED) ||
           (is(UPLOAD_STATE::UPLOADING) &&
            (position < 0 || position > request.offset + request.length));
  };
  result = WaitForReader(handle, must_wait, "Write backpressure");
  // With unsent content this changes nothing.
  if (is(UPLOAD_STATE::UPLOADED)) static_cast<void>(node_.SetCacheMode(kCacheRead));
  return result;
}

AERROR RealtimeUpload::WriteToBuffer(const std::shared_ptr<IRealtimeBuffer>& buffer,
                                     _WRITEDATA& request) {
  const AERROR result = node_.WriteDuringUpload(request, [&] {
    std::lock_guard lock(lock_);
    const AERROR teed = tee_intact_ ? node_.WriteToCache(request) : AERROR::SUCCESS;
    if (teed != AERROR::SUCCESS) {
      TS_LOG(WARNING, kLogFileSystem,
             "WriteFile: %s(%s), offset: %lld, length: %lld - realtime tee to the cache failed "
             "(%s); a failed realtime upload will not fall back",
             node_.SnapshotFilename().c_str(), node_.SnapshotId().c_str(), request.offset,
             request.length, GetAERRORA(teed));
      tee_intact_ = false;
    }
    const AERROR written = buffer->Write(&request);
    if (written != AERROR::SUCCESS)
      TS_LOG(ERROR, kLogFileSystem, "WriteFile : %s", GetAERRORA(written));
    return written;
  });
  std::lock_guard lock(lock_);
  if (result == AERROR::SUCCESS && buffer == buffer_ && buffer->IsAllWritten() &&
      node_.GetUploadState() == UPLOAD_STATE::UPLOADING) {
    node_.SetUploadState(UPLOAD_STATE::BUFFERED);
  }
  return result;
}

// The connector that reads the buffer tells nobody how far it is, so this looks up.
AERROR RealtimeUpload::WaitForReader(const _FS_HANDLE& handle, const std::function<bool()>& busy,
                                     const char* label) {
  const std::chrono::milliseconds budget(node_.UploadDrainBudgetMs());
  const Deadline deadline(budget.count() > 0 ? budget : kNoTimeLimit);
  while (handle.IsOpened() && busy()) {
    if (deadline.HasPassed() || IsRequestInterrupted()) {
      TS_LOG(ERROR, kLogFileSystem, "WriteFile: gave up waiting for the realtime upload [%s] - %s",
             label, node_.SnapshotFilename().c_str());
      return AERROR::FILE_WRITE_FAILED;
    }
    std::this_thread::sleep_for(kRealtimeCheck);
  }
  if (node_.GetUploadState() == UPLOAD_STATE::FAILED) {
    TS_LOG(ERROR, kLogFileSystem, "WriteFile : %s (realtime upload failed) [%s]",
           GetAERRORA(AERROR::FILE_WRITE_FAILED), label);
    return AERROR::FILE_WRITE_FAILED;
  }
  return handle.IsOpened() ? AERROR::SUCCESS : AERROR::INVALID_HANDLE;
}
