// Closing a file: the decision to upload, and the remote changes that have waited for the writer.
#include <algorithm>
#include <utility>

#include "common/log.h"
#include "filesystem/base/interruptible_wait.h"
#include "filesystem/base/office_rules.h"
#include "filesystem/base/wait_budget.h"
#include "filesystem/item/open_lookup.h"
#include "filesystem/operations/file_operation.h"
#include "filesystem/uploads/upload_hold.h"

AERROR FileOperation::Flush(_FS_HANDLE_EXT* raw_handle, bool may_upload) {
  const std::shared_ptr<_FS_HANDLE_EXT> handle = GetHandle(raw_handle);
  if (!handle || handle->kind != _FS_HANDLE::kWrite) return AERROR::SUCCESS;
  if (const AERROR refusal = CheckContent()) return refusal;
  const bool recorded = unsent().RecordUnsent();
  if (may_upload) {
    if (const AERROR result = UploadAtFlush(handle)) return result;
  }
  // What has been sent or deleted meanwhile needs no record.
  if (!recorded && unsent().IsWorthKeeping()) return AERROR::FILE_WRITE_FAILED;
  return AERROR::SUCCESS;
}

AERROR FileOperation::Sync(_FS_HANDLE_EXT* raw_handle, bool may_upload) {
  const std::shared_ptr<_FS_HANDLE_EXT> handle = GetHandle(raw_handle);
  if (!handle) return AERROR::INVALID_HANDLE;
  const bool is_writer = handle->kind == _FS_HANDLE::kWrite;
  if (is_writer) {  // Who only reads, as `sync doc` does, can't know whether all has come.
    if (const AERROR refusal = CheckContent()) return refusal;
    ConfirmContent();
  }
  if (!unsent().SyncUnsent()) return AERROR::FILE_WRITE_FAILED;
  if (!may_upload || !is_writer) return AERROR::SUCCESS;
  return UploadAtFlush(handle);
}

// The release comes only after the program's close has returned, too late to tell it anything.
AERROR FileOperation::UploadAtFlush(const std::shared_ptr<_FS_HANDLE_EXT>& handle) {
  if (HasDriveFeature(FF_ASYNC_UPLOAD) || !IsModified() || IsUnlinked() || IsOfflineOnly() ||
      GetState() == FILE_STATE::DELETE_PENDING || IsEmptyAndNotToBeSent(*handle)) {
    return AERROR::SUCCESS;
  }
  if (handle->has_written) ConfirmContent();
  // A shell closes a descriptor between emptying a file and writing it; the server's copy must
  // not be emptied for that.
  if (HasFormerContent()) return AERROR::SUCCESS;
  const UploadWaitBudget budget(GetConfig().upload_drain_timeout);
  const bool owes_relist = CancelReconcileDetachDeferred();
  missed_remote_update_ = false;  // The upload asks whose that is.
  const unsigned long long version = unsent().ContentVersion();
  const AERROR result = UploadNow();
  if (owes_relist) OweRelistForDeferredDetachUpload();
  // Another thread may have sent it, or deleted it, meanwhile.
  if (result == AERROR::SUCCESS || !IsModified() || IsUnlinked()) return AERROR::SUCCESS;
  use().refused_version = version;
  return result == AERROR::PENDING ? AERROR::TIMEDOUT : AERROR::FILE_WRITE_FAILED;
}

AERROR FileOperation::Cleanup(_FS_HANDLE_EXT* raw_handle, bool delete_on_close) {
  if (!raw_handle && delete_on_close) return DeleteOnClose();
  const std::shared_ptr<_FS_HANDLE_EXT> handle = GetHandle(raw_handle);
  if (!handle) return AERROR::INVALID_HANDLE;
  CloseHandle(raw_handle);
  const bool last = --program_handles_ == 0;
  if (last) EndFetches();
  const AERROR result = delete_on_close ? DeleteOnClose() : AERROR::SUCCESS;
  if (handle->has_written && !handle->stale) ConfirmContent();
  if (handle->kind == _FS_HANDLE::kWrite && --program_writers_ == 0) FinishWriting(handle);
  if (last && cancelled_while_open_.exchange(false)) RemoveIfNeverUploaded();
  return result;
}

// After a write that was refused, vim puts back its backup. That may have been cut for the same
// reason; then the rest of it counts as missing. Who means that text saves it a second time.
void FileOperation::FindCutBackup() {
  constexpr long long kBeginning = 1 << 16;  // What is compared.
  std::unique_lock lock(use().change_lock);
  if (!use().emptied || !std::exchange(use().emptied->follows_refusal, false)) return;
  const Use::Emptied emptied = *use().emptied;
  lock.unlock();
  const long long size = Size(), length = std::min(size, kBeginning);
  if (size >= emptied.former_size) return;
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  const bool is_cut = HasUnsentFormerContent()
                          ? BeginsAsFormerContent(length)
                          : protocol && CompareWithCache(*protocol, BuildServerId(), length,
                                                         NewHandle()) != Whose::kOthers;
  lock.lock();
  if (is_cut && use().emptied) use().emptied->missing.Add({size, emptied.former_size});
}

// Whether all has come that is to take the place of what a program has emptied. It may not be
// through with it: the end of a process that it has started closes the file as well.
AERROR FileOperation::CheckContent() {
  const bool is_empty = Size() == 0;
  if (!is_empty) FindCutBackup();
  std::lock_guard lock(use().change_lock);
  if (!use().emptied) return AERROR::SUCCESS;
  if (use().emptied->missing.total() > 0 || (is_empty && use().emptied->follows_refusal))
    return use().emptied->refusal;
  use().emptied->is_whole = !is_empty;
  return AERROR::SUCCESS;
}

// What was found whole takes the place of the former content.
void FileOperation::ConfirmContent() {
  std::unique_lock lock(use().change_lock);
  if (!use().emptied || !use().emptied->is_whole) return;
  use().emptied.reset();
  use().refused_process.reset();
  const auto delete_former = ForgetFormerContent();
  lock.unlock();
  delete_former();
}

// At the last close. If a write was refused of what was to take the place of the file's content,
// that comes back, and goes up if it hadn't yet. False when a new writer sees to it at his close.
bool FileOperation::SettleEmptied() {
  FindCutBackup();
  std::unique_lock lock(use().change_lock);
  if (!use().emptied) return true;
  lock.unlock();
  const UploadHold hold(*this);
  jobs().WaitIfUploading(nullptr, JobQueue::Changes::kContent);
  lock.lock();
  if (HasProgramWriter()) return false;
  if (!use().emptied) return true;
  const Use::Emptied emptied = *std::exchange(use().emptied, {});
  if (emptied.missing.total() > 0 && IsModified() && !IsUnlinked() &&
      GetState() != FILE_STATE::DELETE_PENDING) {
    TS_LOG(WARNING, kLogFileSystem,
           "WRITE-REFUSED path=%s err=%s -- the file has its former content again",
           BuildPath('/').c_str(), GetAERRORA(emptied.refusal));
    const bool is_unsent = HasUnsentFormerContent();
    BringBackFormerContent();
    unsent().NoteContentBack(emptied.former_version);
    if (!is_unsent) SetUnmodified();
  }
  const auto delete_former = ForgetFormerContent();
  lock.unlock();
  delete_former();
  return true;
}

void FileOperation::FinishWriting(const std::shared_ptr<_FS_HANDLE_EXT>& handle) {
  if (!SettleEmptied()) return;
  // New times are left to this close by an upload that is just ending.
  if (FindJobs() && jobs().IsContentUnderWay()) return QueueTimeSync("QueueTimeSync");
  if (IsUploadDueAtClose(*handle)) return UploadAtClose();

  SettleUploadState();
  // Without an object there is nothing to release; with unsent content this changes nothing.
  static_cast<void>(SetCacheMode(kCacheRead));
  if (!ApplyDeferredReconcileDetach()) RefreshAfterMissedRemoteUpdate();
  QueueTimeSync("QueueTimeSync");
}

bool FileOperation::IsEmptyAndNotToBeSent(const _FS_HANDLE_EXT& handle) {
  using namespace MSOfficeHelper;
  if (Size() > 0) return false;
  if (server().skips_empty_uploads) return true;
  // Office programs make an empty file before they write the document.
  return (IsOfficeProcess(handle.process) || IsHwpProcess(handle.process)) && !HasServerId() &&
         !HasEverBegunPut() && (!ever_written_ || IsOfficeFileExt(SnapshotFilename()));
}

bool FileOperation::IsUploadDueAtClose(const _FS_HANDLE_EXT& handle) {
  if (!IsModified() || IsUnlinked() || GetState() == FILE_STATE::DELETE_PENDING) return false;
  const _FS_FILE_V2 item = SnapshotData();
  if (IsEmptyAndNotToBeSent(handle)) {
    {
      std::lock_guard lock(use().change_lock);  // The next writer may have come already.
      if (Size() > 0) return false;
      SetUnmodified();
    }
    EndUploadRow();
    return false;
  }
  unsent().RecordUnsent();  // What was written through a memory map has come after the last flush.
  if (GetFileSystem()->IsWriteCutByForcedUnmount(use().last_write_ms)) {
    TS_LOG(WARNING, kLogFileSystem,
           "FORCED-UNMOUNT-CUT-WRITE path=%s size=%lld id=%s -- the forced unmount closed it "
           "mid-write; not uploading a cut-off file (#1243)",
           BuildPath('/').c_str(), item.size, item.id.empty() ? "(new)" : item.id.c_str());
    return false;
  }
  return !IsOfflineOnly() && use().refused_version.exchange(0) != unsent().ContentVersion();
}

void FileOperation::UploadAtClose() {
  const UploadWaitBudget budget(GetConfig().upload_drain_timeout);
  const bool owes_relist = CancelReconcileDetachDeferred();
  missed_remote_update_ = false;  // The upload asks whose that is.

  bool queue =
      HasDriveFeature(FF_ASYNC_UPLOAD) || server().skips_empty_uploads || jobs().HasOtherJobs();
  if (!queue && GetFileSystem()->IsPathInWork(BuildPath('/'), this)) {
    TS_LOG(
        MESSAGE, kLogFileSystem,
        "Cleanup: %s - another node's job is running on this path; queuing this upload behind it "
        "(#1150)",
        SnapshotFilename().c_str());
    queue = true;
  }
  if (queue) {
    QueueUploadJob("Cleanup", UPLOAD_STATE::UPLOADING);
  } else {
    // The program's close has returned; a failure reaches the user by the upload's event.
    static_cast<void>(UploadNow());
  }
  if (owes_relist) OweRelistForDeferredDetachUpload();
}

void FileOperation::MissRemoteUpdate(const _FS_FILE_V2& reported) {
  if (IsOpenForWriting() && IsListedAsOther(reported)) missed_remote_update_ = true;
}

void FileOperation::SetReconcileDetachDeferred() {
  std::lock_guard lock(use().open_lock);
  use().detach_deferred = true;
}

bool FileOperation::HoldDeferredReplacement(const _FS_FILE_V2& item) {
  std::lock_guard lock(use().open_lock);
  if (use().detach_deferred) use().deferred_replacement = std::make_unique<_FS_FILE_V2>(item);
  return use().detach_deferred;
}

bool FileOperation::CancelReconcileDetachDeferred() {
  if (!use_.Find()) return false;
  std::lock_guard lock(use().open_lock);
  use().deferred_replacement.reset();
  return std::exchange(use().detach_deferred, false);
}

bool FileOperation::ApplyDeferredReconcileDetach() {
  std::unique_lock lock(use().open_lock);
  const std::unique_ptr<_FS_FILE_V2> replacement = std::move(use().deferred_replacement);
  const bool deferred = std::exchange(use().detach_deferred, false);
  lock.unlock();
  if (!deferred || GetState() == FILE_STATE::DELETE_PENDING || IsOfflineOnly() || IsModified() ||
      HasProgramWriter() || GetUploadState() != UPLOAD_STATE::NONE) {
    return false;
  }

  TS_LOG(MESSAGE, kLogFileSystem,
         "RECONCILE-DETACH-APPLIED path=%s id=%s -- closed unmodified; dropping the node a remote "
         "delete/rename asked for while it was open for write (tessara3#1329)",
         BuildPath('/').c_str(), SnapshotId().c_str());
  missed_remote_update_ = false;
  RemoveSelf();
  if (replacement) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "RECONCILE-DETACH-REPLACED name=%s id=%s -- inserting the item a later delta delivered "
           "under this name (tessara3#1329)",
           replacement->name.c_str(), replacement->id.c_str());
    InsertDeferredReplacement(*replacement);
  }
  return true;
}

void FileOperation::RefreshAfterMissedRemoteUpdate() {
  if (!missed_remote_update_.exchange(false) || GetState() == FILE_STATE::DELETE_PENDING ||
      IsOfflineOnly() || IsModified() || !HasServerId()) {
    return;
  }
  const AERROR result = StartLookup()->Await(kNoTimeLimit).value_or(AERROR::CANCEL);
  if (result != AERROR::SUCCESS) {
    TS_LOG(WARNING, kLogFileSystem,
           "DELTA-MISSED-REFRESH path=%s failed: %s -- retried at the next write close "
           "(tessara3#1325)",
           BuildPath('/').c_str(), GetAERRORA(result));
    missed_remote_update_ = true;
    return;
  }
  TS_LOG(MESSAGE, kLogFileSystem,
         "DELTA-MISSED-REFRESH path=%s -- re-read the remote update missed while open for write "
         "(tessara3#1325)",
         BuildPath('/').c_str());
}
