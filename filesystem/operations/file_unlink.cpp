// Deleting a file or folder, whatever its uploads are doing.
#include <condition_variable>
#include <thread>
#include <utility>

#include "common/log.h"
#include "common/path.h"
#include "common/protocol_call.h"
#include "filesystem/base/bindings.h"
#include "filesystem/base/folder_request.h"
#include "filesystem/base/interruptible_wait.h"
#include "filesystem/base/wait_budget.h"
#include "filesystem/item/open_lookup.h"
#include "filesystem/operations/backup_guard.h"
#include "filesystem/operations/file_operation.h"
#include "filesystem/serverops/path_op_chain.h"
#include "filesystem/uploads/upload_hold.h"
#include "platform/unicode.h"

namespace {

using Clock = std::chrono::steady_clock;

// The kernel holds everybody else off the folder during an unlink, so that waits no longer than
// this for a download.
constexpr std::chrono::milliseconds kLongestFetchInUnlink{250};

}  // namespace

// The download of what the open handles of a file will miss once the server's copy is gone.
struct FileOperation::ReadersCopy {
  bool IsOver() const { return !handle->IsOpened(); }
  // False when it is still running after that long, or the wait was interrupted.
  bool Await(std::chrono::milliseconds limit) {
    std::unique_lock lock(mutex);
    return WaitInterruptibly(ended, lock, limit, [this] { return IsOver(); }) == WaitResult::kDone;
  }

  // Closed by the download's end, and to end it.
  const std::shared_ptr<_FS_HANDLE_EXT> handle = NewHandle();
  std::mutex mutex;
  std::condition_variable ended;
};

AERROR FileOperation::unlink(const std::string& process, std::string* why) {
  const UploadWaitBudget budget(GetConfig().upload_drain_timeout);
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  if (!protocol) return AERROR::FAILED;
  const unsigned shown = ShownVersion();  // Before any wait.
  std::shared_ptr<ReadersCopy> copy = StartFetchForOpenHandles();
  if (copy && copy->Await(kLongestFetchInUnlink)) copy.reset();
  const UploadHold hold(*this);
  const bool local_only = TakeSkipFileOperTempFile() || IsOfflineOnly();
  bool dropped_upload = false;
  if (!local_only && !IsItemElsewhere() && IsPutInFlight()) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "UNLINK-NO-WAIT path=%s -- its PUT is in flight; not holding the volume for it, the "
           "delete is owed to that PUT (#1139)",
           BuildPath('/').c_str());
  } else {
    dropped_upload = jobs().WaitIfUploading(nullptr);
  }

  std::string message;
  // An upload may wait for a silent server, and the delete then waits behind it.
  const bool is_unwanted = IsRequestInterrupted() && !FolderRequest::IsGivenUp();
  AERROR result = is_unwanted ? AERROR::CANCEL : AERROR::SUCCESS;
  const bool on_server = !local_only && !IsItemElsewhere();
  bool in_doubt = false;
  if (result == AERROR::SUCCESS && on_server)
    result = CheckBeforeDelete(process, &in_doubt, &message);
  // The drive may have heard of it meanwhile. The program can't mean that version.
  if (result == AERROR::SUCCESS && on_server && ShownVersion() != shown)
    result = ResultFor(Whose::kOthers, &message);
  if (result == AERROR::SUCCESS && on_server) {
    result = IsFolder() ? DeleteServerDirectory(protocol, &message)
                        : DeleteFileOnServer(protocol, copy, in_doubt, &message);
  }
  if (result != AERROR::SUCCESS) {
    ReleaseFetched();
    if (dropped_upload) RequeuePendingUpload();
    if (result != AERROR::CANCEL) ReportError(FS_EVENT::kDelete, result, message);
    if (why) *why = std::move(message);
    return result;
  }

  MarkUnlinked();
  RemoveSelf();
  SettleUnlinkMark();
  // A download that goes on needs the id, and takes it away itself. Of a folder it is needed by
  // what is still under way below.
  if (!IsFolder() && (!copy || copy->IsOver())) SetServerId("");
  leftovers().DeleteLeftovers();
  UpdateFreeSpace();
  return AERROR::SUCCESS;
}

// What goes must be what this program has read, as `mv` to another disk does, or what is known to
// one that has changed it. The kernel holds the folder meanwhile, so other files are not asked
// about, and a delete that is queued, or gets no answer now, asks later: then it stays `in_doubt`.
AERROR FileOperation::CheckBeforeDelete(const std::string& process, bool* in_doubt,
                                        std::string* message) {
  const bool modified = IsModified(), is_queued = server().ids_follow_names;
  const bool is_save = DocumentOfBackup() != nullptr;
  const bool was_read = IsReadInDoubt(process);
  *in_doubt =
      was_read || is_save || modified || !HasServerId() || (!IsFolder() && MayHaveMissedSave());
  // The end of a running upload sees to what is there then, and DeleteLeftovers to what that of a
  // new file has left. Nor does a look tell anything before what else is still under way there,
  // such as the upload of a file that this one has replaced.
  const bool is_to_look = HasServerId() && (modified || (*in_doubt && !is_queued));
  if (is_to_look && !IsPutInFlight() &&
      !PathOpChain::Instance().IsPending(GetMountPoint(), PlaceOnServer())) {
    bool is_undecided = false;
    const AERROR others = CheckOthersWorkThere(message, &is_undecided, kOnce);
    if (others == AERROR::ALREADY_EXISTS && !modified) {  // The refusal tells of what was found.
      StartLookup()->Await(OpenLookup::kPatience);
      static_cast<void>(CheckVersionRead(process, is_save));
    }
    if (others == AERROR::ALREADY_EXISTS || others == AERROR::FILE_READ_FAILED) return others;
    if (!is_queued && others == AERROR::SUCCESS) *in_doubt = is_undecided;
  }
  return ResultFor(CheckVersionRead(process, is_save), message);
}

// A rename under another spelling may have put the node back into its folder. What programs can
// still reach and write must be able to go up.
void FileOperation::SettleUnlinkMark() {
  if (FindSiblingByName(SnapshotFilename()).get() != this) return;
  TS_LOG(WARNING, kLogFileSystem,
         "UNLINK-MARK-DROPPED path=%s -- the node stays in the tree (pending server MOVE); deleted "
         "like before (#1056)",
         BuildPath('/').c_str());
  leftovers().UnmarkUnlinked();
  SetState(FILE_STATE::NORMAL);
}

// The file may have been open for long, and its place on the server be another's by now.
AERROR FileOperation::DeleteOnClose() {
  if (IsUnlinked()) return AERROR::SUCCESS;
  const _FS_FILE_V2 item = SnapshotData();
  TS_LOG(DEBUG, kLogFileSystem, "Cleanup: Delete file(Delete on close) - %s(%s)", item.name.c_str(),
         item.id.c_str());
  const bool misplaced =
      !item.id.empty() && NameKey(unicodeNFC(get_file_name(remove_tail_slashes(item.id)))) !=
                              NameKey(unicodeNFC(item.name));
  const std::shared_ptr<FileOperation> holder = FindSiblingByName(item.name);
  if (server().ids_follow_names && (misplaced || (holder && holder.get() != this))) {
    TS_LOG(WARNING, kLogFileSystem,
           "Cleanup: DELETE-ON-CLOSE SKIPPED path=%s server_id=%s -- that server path is not this "
           "node's (a refused MOVE left its id on the old name, or another node holds the name); "
           "dropping the node only (tessara3#1232)",
           BuildPath('/').c_str(), item.id.c_str());
    SetSkipFileOperTempFile(true);
  } else if (GetState() == FILE_STATE::DELETE_PENDING || CancelReconcileDetachDeferred()) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "Cleanup: DELETE-ON-CLOSE SKIPPED path=%s id=%s -- detached by a listing/remote-change "
           "reconcile, not deleted by the user; dropping the node only (tessara3#1324)",
           BuildPath('/').c_str(), item.id.c_str());
    SetSkipFileOperTempFile(true);
  } else if (IsFolder()) {
    // Many services delete a folder with all that is in it.
    if (const AERROR refusal = ConfirmEmpty()) return refusal;
  }
  return unlink();
}

// Null when nothing is missing.
std::shared_ptr<FileOperation::ReadersCopy> FileOperation::StartFetchForOpenHandles() {
  if (IsFolder() || program_handles_ == 0 || !HasServerId() || !IsCacheOpened()) return nullptr;
  // A detached object drops nothing; after a failure some parts may be missing, as after any other.
  static_cast<void>(SetCacheMode(kCacheDetached));
  if (IsContentCached()) return nullptr;
  // A close that the kernel delivers late ends the download through its handle.
  const auto copy = std::make_shared<ReadersCopy>();
  {
    std::lock_guard lock(use().open_lock);
    use().fetch_for_handles = copy->handle;
  }
  if (program_handles_ == 0) return nullptr;
  const auto deadline = Clock::now() + std::chrono::milliseconds(GetConfig().upload_drain_timeout);
  // Not on the meta queue, whose threads the download's own look-ups need.
  RunOnDataQueue([self = GetSelf(), copy, deadline](bool cancelled) {
    const auto give_up = [&] {
      return copy->IsOver() || Clock::now() > deadline || self->GetFileSystem()->IsGoingAway();
    };
    const std::shared_ptr<ICacheObj> object = cancelled ? nullptr : self->GetCacheObject();
    const AERROR result =
        object ? object->FillUpTo(self->Size(), self.get(), give_up) : AERROR::CANCEL;
    if (result != AERROR::SUCCESS && !copy->IsOver()) {
      TS_LOG(WARNING, kLogFileSystem, "unlink: %s is still open, and not all of it is cached",
             self->BuildPath('/').c_str());
    }
    {
      std::lock_guard lock(copy->mutex);
      copy->handle->SetClose();
    }
    if (self->IsUnlinked()) self->SetServerId("");
    copy->ended.notify_all();
    PathOpChain::Instance().AskGuardsAgain();
  });
  return copy;
}

void FileOperation::FetchForOpenHandles() {
  const std::shared_ptr<ReadersCopy> copy = StartFetchForOpenHandles();
  if (copy && !copy->Await(std::chrono::milliseconds(UploadDrainBudgetMs())))
    copy->handle->SetClose();
}

void FileOperation::EndFetches() {
  EndFetchForHandles();
  if (const auto object = GetCacheObject()) object->EndReadAhead();
}

void FileOperation::EndFetchForHandles() {
  std::lock_guard lock(use().open_lock);
  if (const auto fetch = use().fetch_for_handles.lock()) fetch->SetClose();
}

void FileOperation::ReleaseFetched() {
  EndFetchForHandles();
  if (GetState() != FILE_STATE::DELETE_PENDING) ReattachCache();
}

AERROR FileOperation::DeleteFileOnServer(const std::shared_ptr<IProtocol_V2>& protocol,
                                         const std::shared_ptr<ReadersCopy>& copy, bool in_doubt,
                                         std::string* message) {
  const bool ids_follow_names = server().ids_follow_names;
  LeaveCopy(PlaceOnServer());
  DeleteGuard guard = GuardForBackup();
  // A backup outlasts its own upload, too, until the document has been sent; unless it is a new
  // file that has its id only then.
  const bool is_sent_first = guard && IsPutInFlight() && (HasServerId() || ids_follow_names);
  const std::shared_ptr<FileOperation> folder = Of(GetParentNode());
  const std::string name_path =
      folder ? JoinPath(folder->BuildServerId(), ReadData(ServerName)) : PlaceOnServer();
  // The server's item may still have to follow a rename: its old place is another file's by then.
  const bool awaits_move = server().ids_are_paths && HasDeferredMove();
  const std::string written = is_sent_first ? "" : leftovers().TakeServerDeleteDebt();
  // Not earlier: where ids last, a new file gets its own only at the end of its upload.
  const std::string place = awaits_move ? name_path : PlaceOnServer();
  // Elsewhere may still be what the file was renamed over.
  const bool upload_is_elsewhere = !written.empty();
  if (upload_is_elsewhere &&
      (written == place || !ServerPlaces::Instance().KnownAt(*protocol, place).IsThere()))
    return AERROR::SUCCESS;
  _FS_FILE_V2 item = ReadData(AsLastReported);
  // Where ids follow names even a file without an id may stand for something on the server: a
  // failed upload's rest, or the file that it was renamed over.
  if (item.id.empty() && !is_sent_first && (!ids_follow_names || IsNewToServer()))
    return AERROR::SUCCESS;
  if (in_doubt || upload_is_elsewhere) guard = OnlyIfKnown(std::move(guard));
  if (folder && guard && server().ids_are_paths)
    guard = folder->FollowingThisFolder(std::move(guard), item, ReadData(ServerName));
  if (copy) {
    guard = [copy, next = std::move(guard)](GuardQuestion question) {
      if (!copy->IsOver()) return GuardAnswer::kNotYet;
      return next ? next(question) : GuardAnswer::kDelete;
    };
  }
  if (!folder || (!ids_follow_names && !guard)) {
    bool has_waited = false;
    if (!FolderRequest::BeginSending(&has_waited)) return AERROR::TIMEDOUT;
    DeleteOutcome outcome = RunServerDelete(protocol, item, {}, has_waited);
    *message = std::move(outcome.message);
    // No listing takes an unsent edit away, so it could never be got rid of.
    return IsNotFound(outcome.result) && IsModified() ? AERROR::SUCCESS : outcome.result;
  }
  item.id = place;
  PathOpChain::Instance().QueueDelete(GetMountPoint(), item.id, protocol, item, std::move(guard),
                                      folder->ReportOfLateRefusal(item.name), name_path);
  return AERROR::SUCCESS;
}

FailureReport FileOperation::ReportOfLateRefusal(const std::string& name) {
  return [weak = weak_from_this(), name](const DeleteOutcome& outcome) {
    const std::shared_ptr<FileOperation> folder = Of(weak.lock());
    if (!folder) return;
    folder->OweRelist();
    // The backup of a document that couldn't be sent is kept on purpose.
    const bool is_kept = outcome.result == AERROR::CANCEL;
    folder->ReportError(is_kept ? FS_EVENT::kDelete : FS_EVENT::kLateDelete, outcome.result,
                        outcome.message, name);
  };
}

std::shared_ptr<FileOperation> FileOperation::DocumentOfBackup() {
  const std::string name = jobs().FormerName();
  const std::shared_ptr<FileOperation> document = name.empty() ? nullptr : FindSiblingByName(name);
  return document.get() == this ? nullptr : document;
}

DeleteGuard FileOperation::GuardForBackup() {
  const std::shared_ptr<FileOperation> document = DocumentOfBackup();
  if (!document || document->IsFolder() || document->IsOfflineOnly() ||
      document->jobs().ProbeSafeSaveUpload() == UploadProbe::kLanded) {
    return {};
  }
  return BackupGuard(document, BuildServerId());
}

void FileOperation::DeleteOldCopy(const UnlinkedPutTarget& copy) {
  const std::shared_ptr<FileOperation> folder = Of(copy.folder.lock());
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  if (!folder || !protocol) return;
  DeleteGuard guard = OnlyIfKnown(BackupGuard(GetSelf(), copy.item.id));
  if (server().ids_are_paths)
    guard = folder->FollowingThisFolder(std::move(guard), copy.item, copy.name);
  PathOpChain::Instance().QueueDelete(GetMountPoint(), copy.item.id, protocol, copy.item,
                                      std::move(guard), folder->ReportOfLateRefusal(copy.name),
                                      JoinPath(copy.parent, copy.name), copy.place);
}

AERROR FileOperation::DeleteServerDirectory(const std::shared_ptr<IProtocol_V2>& protocol,
                                            std::string* message) {
  _FS_FILE_V2 item = SnapshotData();
  if (item.id.empty()) return AERROR::SUCCESS;
  item.id = BuildServerId();
  if (!PathOpChain::Instance().WaitUnder(GetMountPoint(), item.id, UploadGraceMs()))
    return QueueDirectoryDelete(protocol, item);
  std::optional<AERROR> last;
  const auto remove = [&] {
    bool is_late = last.has_value();
    if (!FolderRequest::BeginSending(&is_late)) return AERROR::TIMEDOUT;
    if (is_late) {  // Somebody may have used the folder.
      if (const AERROR refusal = ConfirmEmpty()) return refusal;
    }
    if (IsRequestInterrupted()) return AERROR::CANCEL;
    _FS_FILE_V2 record = item;
    record.attr |= kAttrNoLongPause;
    const AERROR result = CallProtocol(
        *protocol, message, [&](char** msg) { return protocol->DeleteDirectory(&record, msg); });
    ServerReturn::Instance().NoteOutcome(*protocol, result);
    if (last) {
      TS_LOG_AT(result == AERROR::SUCCESS ? LOGLEVEL::MESSAGE : LOGLEVEL::ERROR, kLogFileSystem,
                "B-PATHOP RMDIR retried (first=%d, again=%d) -- %s", *last, result,
                item.id.c_str());
    }
    last = result;
    return result;
  };
  const auto look = [protocol, item] {
    _FS_FILE_V2 found;
    return LookUpItem(*protocol, item.id, item, &found);
  };
  const AERROR result = ServerReturn::Instance().Persist(*protocol, remove, look);
  if (result != AERROR::SUCCESS && !IsNotFound(result)) return result;
  if (last && result != *last) {
    TS_LOG(MESSAGE, kLogFileSystem, "B-PATHOP RMDIR CONFIRMED via verify (call result=%d) -- %s",
           *last, item.id.c_str());
  }
  ServerPlaces::Instance().Settle(*protocol, item.id);
  return AERROR::SUCCESS;
}

// The folder comes after all that this drive still has under way below it. No program waits for
// that: the server gets the delete later, and only if nobody has put anything into the folder.
AERROR FileOperation::QueueDirectoryDelete(const std::shared_ptr<IProtocol_V2>& protocol,
                                           const _FS_FILE_V2& item) {
  if (!FolderRequest::BeginSending()) return AERROR::TIMEDOUT;
  if (IsRequestInterrupted()) return AERROR::CANCEL;
  const std::shared_ptr<FileOperation> parent = Of(GetParentNode());
  if (!parent) return AERROR::FAILED;
  // What is below asks this node for its id until then.
  PathOpChain::Instance().QueueFolderDelete(
      GetMountPoint(), item.id, protocol, item, [self = GetSelf()] { return self->AskIfEmpty(); },
      parent->ReportOfLateRefusal(item.name),
      JoinPath(parent->BuildServerId(), ReadData(ServerName)),
      [self = GetSelf()] { self->Undelete(); });
  return AERROR::SUCCESS;
}
