// Deleting a file or folder, whatever its uploads are doing.
#include <thread>
#include <utility>

#include "common/log.h"
#include "common/protocol_call.h"
#include "filesystem/engine/interruptible_wait.h"
#include "filesystem/nodes/file_operation.h"
#include "filesystem/serverops/path_op_chain.h"
#include "filesystem/uploads/upload_hold.h"
#include "filesystem/uploads/wait_budget.h"

namespace {

using Operation = AERROR (IProtocol_V2::*)(_FS_FILE_V2*, char**);

// A rename of the replacement doesn't wake the guard, so it looks up this often.
constexpr unsigned long long kGuardCheckMs = 200;
// An editor has closed the new document by the time that it deletes the backup; we hear of it
// later.
constexpr unsigned long long kLongestSaveMs = 2000;

// Always to its end: a file that stayed while its delete went on could be written, and then lost.
// The FUSE layer frees a program that is ended meanwhile.
AERROR CallDelete(const std::shared_ptr<IProtocol_V2>& protocol, Operation operation,
                  _FS_FILE_V2 item, std::string* message) {
  return CallProtocol(*protocol, message,
                      [&](char** msg) { return ((*protocol).*operation)(&item, msg); });
}

}  // namespace

AERROR FileOperation::unlink(IExportService* service) {
  const UploadWaitBudget budget(GetConfig().upload_drain_timeout);
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  if (!protocol) return AERROR::FAILED;
  FetchForOpenHandles();

  const UploadHold hold(*this);
  const bool local_only = TakeSkipFileOperTempFile() || IsOfflineOnly();
  bool dropped_upload = false;
  if (!local_only && IsPutInFlight()) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "UNLINK-NO-WAIT path=%s -- its PUT is in flight; not holding the volume for it, the "
           "delete is owed to that PUT (#1139)",
           BuildPath('/').c_str());
  } else {
    dropped_upload = WaitIfUploading(service, UploadDrainBudgetMs(), nullptr);
  }

  std::string message;
  AERROR result = IsRequestInterrupted() ? AERROR::CANCEL : AERROR::SUCCESS;
  if (result == AERROR::SUCCESS && !local_only) {
    result = IsFolder() ? DeleteServerDirectory(protocol, &message)
                        : DeleteFileOnServer(protocol, &message);
  }
  if (result != AERROR::SUCCESS) {
    if (dropped_upload) RequeuePendingUpload();
    if (result != AERROR::CANCEL) ReportError(FS_EVENT::kDelete, result, message);
    return result;
  }

  // With a running upload there is a row already, which that upload ends.
  if (dropped_upload || OutstandingUploadKind() == kUploadQueued) {
    ReportUploadEnd(UPLOAD_TYPE::kAsync, AERROR::SUCCESS);
  }
  MarkUnlinked();
  RemoveSelf();
  SetServerId("");
  DeleteLeftovers();
  UpdateFreeSpace();
  return AERROR::SUCCESS;
}

void FileOperation::FetchForOpenHandles() {
  if (IsFolder() || program_handles_ == 0 || !HasServerId() || !IsCacheOpened()) return;
  // A detached object drops nothing; after a failure some parts may be missing, as after any other.
  static_cast<void>(SetCacheMode(kCacheDetached));
  if (IsContentCached()) return;

  // A close that the kernel delivers late ends the download through this handle.
  const auto handle = std::make_shared<_FS_HANDLE_EXT>();
  {
    std::lock_guard lock(open_lock_);
    fetch_for_handles_ = handle;
  }
  if (program_handles_ == 0) return;
  const std::optional<AERROR> result =
      RunInterruptibly([self = GetSelf(), handle] { return self->FillEmptySectors(handle); },
                       std::chrono::milliseconds(UploadDrainBudgetMs()));
  handle->SetClose();
  if (result != AERROR::SUCCESS && program_handles_ > 0) {
    TS_LOG(WARNING, kLogFileSystem, "unlink: %s is still open, and not all of it is cached",
           BuildPath('/').c_str());
  }
}

AERROR FileOperation::DeleteFileOnServer(const std::shared_ptr<IProtocol_V2>& protocol,
                                         std::string* message) {
  if (TakeServerDeleteDebt()) return AERROR::SUCCESS;
  _FS_FILE_V2 item = SnapshotData();
  if (!HasConnectorFeature(kFeaturePathIds)) {
    if (item.id.empty()) return AERROR::SUCCESS;
    const AERROR result = CallDelete(protocol, &IProtocol_V2::Delete, item, message);
    // No listing takes an unsent edit away, so it could never be got rid of.
    return IsNotFound(result) && IsModified() ? AERROR::SUCCESS : result;
  }

  // Where ids are paths even a file without an id may stand for something on the server: a failed
  // upload's rest, or the file that it was renamed over.
  if (item.id.empty() && !HasEverBegunPut() && GetState() == FILE_STATE::NEW)
    return AERROR::SUCCESS;
  item.id = BuildServerId();
  PathOpChain::Instance().QueueDelete(GetMountPoint(), item.id, protocol, item, GuardForBackup(),
                                      ReportOfLateRefusal());
  return AERROR::SUCCESS;
}

// The program has been told that the file is gone; the user must hear that it isn't.
std::function<void(AERROR)> FileOperation::ReportOfLateRefusal() {
  return [weak_folder = std::weak_ptr(GetParentNode()), path = BuildLocalPath('/'),
          origin = BuildOriginPath()](AERROR result) {
    const std::shared_ptr<FileOperation> folder = weak_folder.lock();
    if (!folder) return;
    folder->OweRelist();
    folder->Error(FS_EVENT::kDelete, result, path.c_str(), origin.c_str(), nullptr);
  };
}

SafeSaveGuard FileOperation::GuardForBackup() {
  const std::string leaf = TakeRenamedAwayFromLeaf();
  const std::shared_ptr<FileOperation> successor = leaf.empty() ? nullptr : FindSiblingByName(leaf);
  if (!successor || successor.get() == this || successor->IsOfflineOnly() ||
      successor->ProbeSafeSaveUpload() == UploadProbe::kLanded) {
    return {};
  }

  const auto await = [weak = std::weak_ptr(successor), backup = BuildServerId(),
                      path = successor->BuildPath('/')](unsigned long long budget_ms) {
    bool looked_failed = false;
    for (unsigned long long waited = 0; waited < budget_ms; waited += kGuardCheckMs) {
      const std::shared_ptr<FileOperation> node = weak.lock();
      // The document has left that name too, so this is no longer its backup; and its upload may
      // stand behind this very delete.
      if (!node || node->IsUnlinked() || node->BuildPath('/') != path) return UploadProbe::kLanded;
      // Nor is it when its name is wanted for another file, or the new one stays open like a log.
      if (PathOpChain::Instance().IsWaitedFor(node->GetMountPoint(), backup) ||
          (waited >= kLongestSaveMs && node->HasProgramWriter())) {
        return UploadProbe::kLanded;
      }
      const UploadProbe probe = node->ProbeSafeSaveUpload(kGuardCheckMs);
      // A file that is just being closed, or deleted, looks for a moment like one that has failed.
      if (probe == UploadProbe::kFailed && !std::exchange(looked_failed, true)) {
        std::this_thread::sleep_for(std::chrono::milliseconds(kGuardCheckMs));
      } else if (probe != UploadProbe::kUnderWay) {
        return probe;
      }
      if (node->GetFileSystem()->IsGoingAway()) break;
    }
    return UploadProbe::kUnderWay;
  };
  const unsigned long long setting = GetConfig().upload_drain_timeout;
  return {await, leaf, setting ? setting : kDefaultUploadDrainTimeoutMs};
}

AERROR FileOperation::DeleteServerDirectory(const std::shared_ptr<IProtocol_V2>& protocol,
                                            std::string* message) {
  _FS_FILE_V2 item = SnapshotData();
  if (item.id.empty()) return AERROR::SUCCESS;
  item.id = BuildServerId();
  // The folder is deleted also when these waits give up.
  const auto await_children = [&] {
    PathOpChain::Instance().WaitUnder(GetMountPoint(), item.id, UploadDrainBudgetMs());
  };

  await_children();
  if (IsRequestInterrupted()) return AERROR::CANCEL;
  const AERROR first = CallDelete(protocol, &IProtocol_V2::DeleteDirectory, item, message);
  if (first == AERROR::SUCCESS) return first;

  await_children();
  const AERROR lookup = RunInterruptibly([protocol, item] {
                          _FS_FILE_V2 found;
                          return LookUpItem(*protocol, item.id, item, &found);
                        }).value_or(AERROR::CANCEL);
  if (IsNotFound(lookup)) {
    TS_LOG(MESSAGE, kLogFileSystem, "B-PATHOP RMDIR CONFIRMED via verify (call result=%d) -- %s",
           first, item.id.c_str());
    return AERROR::SUCCESS;
  }
  if (lookup != AERROR::SUCCESS) return first;  // A server that can't be asked has deleted nothing.

  const AERROR again = CallDelete(protocol, &IProtocol_V2::DeleteDirectory, item, message);
  TS_LOG_AT(again == AERROR::SUCCESS ? LOGLEVEL::MESSAGE : LOGLEVEL::ERROR, kLogFileSystem,
            "B-PATHOP RMDIR retried (first=%d, again=%d) -- %s", first, again, item.id.c_str());
  return again;
}
