// Uploads that no close has asked for: those of the user, and those that put the server right.
#include "common/log.h"
#include "filesystem/operations/file_operation.h"
#include "filesystem/uploads/upload_hold.h"

// Starts, repeats or gives up uploads apart from the usual write and close. Saving, retrying and
// cancelling first take the outstanding jobs away with CancelAsyncJobs, and only then settle the
// state or queue a new job. The modified mark steers nearly all of it: while it stands, the
// content is still owed to the server, and once it is cleared the local copy may be dropped. Touch
// therefore sets the mark before its upload and clears it again on failure.
AERROR FileOperation::Touch() {
  if (IsUnlinked()) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "UNLINK-SKIP-PUT path=%s -- deleted on the volume, not creating it (Touch, #1139)",
           BuildPath('/').c_str());
    return AERROR::SUCCESS;
  }
  SetModified();
  std::string message;
  const AERROR result = UploadUnannounced(&message);
  if (result == AERROR::SUCCESS || result == AERROR::PENDING) return AERROR::SUCCESS;
  ReportError(FS_EVENT::kCreateFile, result, message);
  SetUnmodified();
  return result;
}

AERROR FileOperation::UploadCacheSave(const char* target) {
  if (!target) return AERROR::INVALID_PARAMETER;
  if (!IsCacheOpened() || !IsModified()) return AERROR::CACHE_NOT_OPENED;
  const bool was_queued = OutstandingUploadKind() == kUploadQueued;
  jobs().CancelAsyncJobs(GetConfig().upload_cancel_timeout, false);
  // Queued before, gone now and still modified: the cancel took the job away before it sent
  // anything. Its end is then reported here, as the job itself no longer can.
  const bool dropped = was_queued && OutstandingUploadKind() == kNoUpload && IsModified();
  if (dropped) {
    SettleUploadState();
    ReportUploadEnd(UPLOAD_TYPE::kAsync, AERROR::SUCCESS);
  }
  QueueSaveJob(target, dropped);
  // Success means only that the save is queued, not that it has reached its target.
  return AERROR::SUCCESS;
}

AERROR FileOperation::UploadCacheRetry() {
  if (!IsCacheOpened() || !IsModified()) return AERROR::CACHE_NOT_OPENED;
  // The old jobs go first, so that the new one does not run beside them. The file stays modified,
  // so its content is still owed.
  jobs().CancelAsyncJobs(GetConfig().upload_cancel_timeout, false);
  QueueUploadJob(__func__);
  return AERROR::SUCCESS;
}

AERROR FileOperation::UploadCacheCancel() {
  const UploadHold hold(*this);
  // Asked before the cancel, since afterwards a job that was taken away looks like one that never
  // was.
  const bool was_queued = OutstandingUploadKind() == kUploadQueued;
  jobs().CancelAsyncJobs(GetConfig().upload_cancel_timeout, true);
  jobs().SettleUploadState();
  if (was_queued) ReportUploadEnd(UPLOAD_TYPE::kAsync, AERROR::SUCCESS);
  if (!IsCacheOpened()) return AERROR::CACHE_NOT_OPENED;
  // Leaving here keeps the modified mark, so the unsent content is not discarded below.
  if (!unsent().KeepIfServerCopyIsCut()) return AERROR::SAVE_FAILED;

  leftovers().DeleteFailedPut(false);  // First, since it goes by what was sent.
  jobs().NoteGivenUp();                // What is not modified would pass for sent.
  // What the file was to replace must not pass for empty until the server answers.
  const std::vector<FileVersion> there = KnownCopy().versions;
  EditData([&](_FS_FILE_EXT& known) {
    if (known.server_size == 0) known.server_size = there.front().size;
  });
  // Has to come before the choice below: RemoveIfNeverUploaded leaves a modified file alone, and
  // DiscardLocalContent does not update one from the server.
  SetUnmodified();
  SettleUploadState();
  // Content that a handle or a running PUT may still read is not thrown away now.
  if (HasHandles() || IsPutInFlight()) {
    TS_LOG(WARNING, kLogFileSystem, "%s: %s is still open or uploading - keeping the local content",
           __func__, SnapshotFilename().c_str());
    if (HasServerId() || program_handles_ == 0) DeferDiscard();
    cancelled_while_open_ = true;
  } else if (HasServerId() || IsOfflineOnly()) {
    DiscardLocalContent(__func__);
  } else {
    RemoveIfNeverUploaded();
  }
  return AERROR::SUCCESS;
}

void FileOperation::RemoveIfNeverUploaded() {
  // Everything is asked here again, so the call does nothing once the file has an id, new content
  // or has been deleted.
  if (HasServerId() || IsOfflineOnly() || IsModified() || IsUnlinked()) return;
  TS_LOG(MESSAGE, kLogFileSystem, "%s: %s was never uploaded - removing it from the mount",
         "UploadCacheCancel", SnapshotFilename().c_str());
  RemoveSelf();
  CloseCache();
}

// The next read fetches the server's version.
void FileOperation::DiscardLocalContent(const char* from) {
  SetTimeUnchanged();
  // Taken before the server is asked, so that a change made there during the request does not pass
  // for confirmed.
  const platform::TimePoint asked = platform::Now();
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  _FS_FILE_V2 found = ReadData(AsLastReported);
  std::string message;
  if (protocol && HasServerId() &&
      RefreshItem(*protocol, BuildServerId(), &found, &message) == AERROR::SUCCESS) {
    std::lock_guard lock(use().change_lock);
    // A program may have written while the server was answering, and the server's record must not
    // replace what that write has set. The lock keeps the test and the update together.
    if (!IsModified() && !HasProgramWriter()) {
      if (KnownCopy().IsKnown(found)) ForgetContentSeen();  // What comes is nobody's newer version.
      Update(found, true);
    }
    NoteConfirmedVersion(asked);
  } else {
    TS_LOG(WARNING, kLogFileSystem,
           "%s: server info refresh failed, discarding the cache with the local metadata - %s: %s",
           from, SnapshotFilename().c_str(), message.c_str());
    DistrustRecord();
  }
  ReinitializeCache(false);
}

// True means that an upload is queued or follows anyway, false that the cache lacks parts of the
// content and nothing can be sent.
bool FileOperation::ReuploadFromCache() {
  const UploadHold hold(*this);
  if (IsModified() || OutstandingUploadKind() != kNoUpload) return true;  // One follows anyway.
  HoldContentForUpload();
  if (IsContentCached()) {
    RequeuePendingUpload();
    return true;
  }
  // The missing parts would come from the very copy that is wrong.
  SetUnmodified();
  ReinitializeCache(false);
  // No upload runs here. It is announced and ended at once, so that the failure shows up like that
  // of any other upload.
  ReportUploadBegin(UPLOAD_TYPE::kAsync);
  ReportUploadEnd(UPLOAD_TYPE::kAsync, AERROR::FILE_READ_FAILED);
  return false;
}

void FileOperation::ReuploadIfOverwritten(const std::string& key) {
  if (IsFolder()) return;
  const std::string path = BuildPath('/');
  if (!HasServerId() || IsModified() || HasProgramWriter() ||
      OutstandingUploadKind() != kNoUpload) {
    TS_LOG(DEBUG, kLogFileSystem,
           "RECREATED-REUPLOAD skipped key=%s -- %s is still being written or uploaded; its own "
           "upload comes later (#1244)",
           key.c_str(), path.c_str());
    return;
  }
  // ReuploadFromCache asks about changes and outstanding uploads once more under its own hold,
  // since a write may come in after the test above.
  const bool queued = ReuploadFromCache();
  TS_LOG_AT(queued ? LOGLEVEL::MESSAGE : LOGLEVEL::WARNING, kLogFileSystem,
            "RECREATED-REUPLOAD key=%s -- an earlier PUT to this name ended after %s was uploaded; "
            "uploading it again: %s (#1244)",
            key.c_str(), path.c_str(),
            GetAERRORA(queued ? AERROR::SUCCESS : AERROR::FILE_READ_FAILED));
}
