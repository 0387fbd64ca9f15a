// Writing a file whose upload is reading the bytes as they come.
#include <algorithm>
#include <thread>

#include "common/deadline.h"
#include "common/log.h"
#include "filesystem/base/interruptible_wait.h"
#include "filesystem/base/name_filter.h"
#include "filesystem/base/wait_budget.h"
#include "filesystem/operations/file_operation.h"
#include "filesystem/uploads/realtime_buffer.h"

// Puts a program's write into the buffer that a running upload reads from, and holds the program
// back while that upload lags. WriteRealtime waits for room, has WriteToRealtimeBuffer add the
// bytes, then waits again depending on the upload's state. Both waits poll in
// WaitForRealtimeReader, which also gives up on a closed handle, a passed deadline or an
// interrupted request. A nullopt result means that nothing has been written here, so the caller is
// free to write another way.
std::optional<AERROR> FileOperation::WriteRealtime(const _WRITEDATA& asked) {
  const std::shared_ptr<IRealtimeBuffer> buffer = jobs().GetEvCache();
  if (!buffer) return std::nullopt;
  // A copy, since WriteToRealtimeBuffer replaces kAppend with the real offset, and must_wait below
  // reckons with that.
  _WRITEDATA request = asked;
  const auto& handle = static_cast<const _FS_HANDLE_EXT&>(*request.handle);
  const auto is = [this](UPLOAD_STATE state) { return GetUploadState() == state; };
  // Such a program's second pass over the file: what has been sent can't be taken back.
  if (const auto filter = GetFSFilter(); request.offset == 0 && Size() > 0 && filter &&
                                         is(UPLOAD_STATE::UPLOADING) &&
                                         filter->IsRealtimeUploadProcess(handle.process.c_str())) {
    return AERROR::FAILED;
  }

  const UploadWaitBudget budget(GetConfig().upload_drain_timeout);
  const long long limit = GetConfig().realtime_buffer_limit;
  // With a limit of 100 and 80 waiting, a piece of 30 has to wait (110), while one of 20 just
  // fits. A limit of 0 or less turns the cap off.
  const auto is_full = [&] {
    const long long waiting = buffer->Unconsumed();  // An empty buffer takes a piece of any size.
    return limit > 0 && waiting > 0 && waiting + request.length > limit &&
           jobs().GetEvCache() == buffer &&
           (is(UPLOAD_STATE::WAITING) || is(UPLOAD_STATE::UPLOADING));
  };
  AERROR result = WaitForRealtimeReader(handle, is_full, "Write buffer cap");
  if (result != AERROR::SUCCESS) return result;
  // The wait may have outlasted the buffer, so it is compared again before any byte goes in.
  if (jobs().GetEvCache() != buffer) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "WriteFile: %s(%s), offset: %lld - realtime upload was demoted while this write waited; "
           "continuing into the cache",
           SnapshotFilename().c_str(), SnapshotId().c_str(), request.offset);
    return std::nullopt;
  }

  result = WriteToRealtimeBuffer(buffer, request);
  if (result != AERROR::SUCCESS) return result;
  // The last write answers for the whole upload. A transfer that has not started stands at -1.
  const auto must_wait = [&] {
    const long long position = handle.position;
    return is(UPLOAD_STATE::BUFFERED) ||
           (is(UPLOAD_STATE::UPLOADING) &&
            (position < 0 || position > request.offset + request.length));
  };
  // The bytes are in the buffer by now, and a failure here does not take them out again.
  result = WaitForRealtimeReader(handle, must_wait, "Write backpressure");
  // With unsent content this changes nothing.
  if (is(UPLOAD_STATE::UPLOADED)) static_cast<void>(SetCacheMode(kCacheRead));
  return result;
}

AERROR FileOperation::WriteToRealtimeBuffer(const std::shared_ptr<IRealtimeBuffer>& buffer,
                                            _WRITEDATA& request) {
  // Held from the choice of the offset to the new size, or two appends could land on the same
  // place: at size 100, two of 10 bytes go to 100 and 110.
  std::lock_guard lock(use().change_lock);
  if (request.offset == kAppend) request.offset = Size();
  const AERROR teed = jobs().IsRealtimeTeeIntact() ? WriteToCache(request) : AERROR::SUCCESS;
  if (teed != AERROR::SUCCESS) {
    TS_LOG(WARNING, kLogFileSystem,
           "WriteFile: %s(%s), offset: %lld, length: %lld - realtime tee to the cache failed (%s); "
           "a failed realtime upload will not fall back",
           SnapshotFilename().c_str(), SnapshotId().c_str(), request.offset, request.length,
           GetAERRORA(teed));
    // Later writes then skip the cache, whose copy lacks this piece. The write itself goes on, as
    // the upload reads from the buffer.
    jobs().SetRealtimeTeeIntact(false);
  }
  if (const AERROR result = buffer->Write(&request); result != AERROR::SUCCESS) {
    TS_LOG(ERROR, kLogFileSystem, "WriteFile : %s", GetAERRORA(result));
    return result;
  }
  EditData([&](_FS_FILE_EXT& data) {
    // Writing 50 bytes at 100 into a file of 500 leaves it at 500.
    data.size = std::max(data.size, request.offset + request.length);
  });
  SetModified();
  NoteWrite();
  if (buffer->IsAllWritten()) jobs().SetBufferedIfRealtimeLive(buffer);
  return AERROR::SUCCESS;
}

// The connector that reads the buffer tells nobody how far it is, so this looks up.
AERROR FileOperation::WaitForRealtimeReader(const _FS_HANDLE& handle,
                                            const std::function<bool()>& busy, const char* label) {
  const std::chrono::milliseconds budget(UploadDrainBudgetMs());
  const Deadline deadline(budget.count() > 0 ? budget : kNoTimeLimit);
  // What is awaited is asked before the deadline, so a wait that is already over succeeds even
  // with no time left.
  while (handle.IsOpened() && busy()) {
    if (deadline.HasPassed() || IsRequestInterrupted()) {
      TS_LOG(ERROR, kLogFileSystem, "WriteFile: gave up waiting for the realtime upload [%s] - %s",
             label, SnapshotFilename().c_str());
      return AERROR::FILE_WRITE_FAILED;
    }
    std::this_thread::sleep_for(kRealtimeCheck);
  }
  // A failed upload ends both kinds of wait too, so the end of the loop alone does not mean
  // success.
  if (GetUploadState() == UPLOAD_STATE::FAILED) {
    TS_LOG(ERROR, kLogFileSystem, "WriteFile : %s (realtime upload failed) [%s]",
           GetAERRORA(AERROR::FILE_WRITE_FAILED), label);
    return AERROR::FILE_WRITE_FAILED;
  }
  return handle.IsOpened() ? AERROR::SUCCESS : AERROR::INVALID_HANDLE;
}
