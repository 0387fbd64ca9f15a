// One attempt to send a file, and what follows from its success.
#include "filesystem/uploads/transfer.h"

#include <utility>

#include "common/log.h"
#include "common/path.h"
#include "common/protocol_call.h"
#include "common/scope_exit.h"
#include "filesystem/item/transfer_adapters.h"
#include "filesystem/uploads/file_upload.h"
#include "filesystem/uploads/sent_content.h"

namespace {

// The source of an upload, which notes what the connector takes.
class NotedSource final : public ICacheIO {
 public:
  NotedSource(ICacheIO& source, SentContent& sent) : source_(source), sent_(sent) {}

  AERROR Read(_READDATA* request) override {
    const AERROR result = source_.Read(request);
    if (result == AERROR::SUCCESS)
      sent_.Note(request->offset, {request->buffer, static_cast<size_t>(request->done)});
    return result;
  }
  AERROR Write(_WRITEDATA* request) override { return source_.Write(request); }
  void ResetTimeout() override { source_.ResetTimeout(); }

 private:
  ICacheIO& source_;
  SentContent& sent_;
};

}  // namespace

Transfer::Transfer(FileUpload& node, std::shared_ptr<_FS_HANDLE_EXT> own_handle)
    : handle(std::move(own_handle)),
      snapshot(node.SnapshotData()),
      path(node.BuildPath('/')),
      server_id(node.BuildServerId()),
      parent_id(node.BuildParentServerId()),
      folder(node.GetParentNode()),
      item(snapshot) {
  if (!item.id.empty()) item.id = server_id;
  if (node.server().ids_are_paths) {
    item.name = ServerName(snapshot);
  }
  for (std::string* time : {&item.ctime, &item.atime, &item.mtime})
    *time = node.TimeTextForServer(*time);
  if (item.size > 0) {
    handle->progress = TransferCallback;
    handle->progress_context = static_cast<ITransferCallbackContext*>(&node);
  }
  gate = node.jobs().TakeRecreateWait();
  // The name is held as well as the id: a new file has no id, and must still come after the delete
  // of its predecessor and before that of its folder.
  ticket.emplace(PathOpChain::Instance().QueueUpload(node.GetMountPoint(), server_id,
                                                     parent_id + "/" + item.name));
  node.jobs().NoteUploadHasPlace();
}

bool Transfer::HasSentNothing() const {
  return handle->position == _FS_HANDLE::kNothingStored || (item.size > 0 && handle->position == 0);
}

std::chrono::steady_clock::time_point FileUpload::GetTransferCallbackCheckpoint() {
  return transfer_checkpoint_;
}

void FileUpload::SetTransferCallbackCheckpoint(std::chrono::steady_clock::time_point time) {
  transfer_checkpoint_ = time;
}

bool FileUpload::IsGivenUp(const _FS_HANDLE& handle) {
  return !handle.IsOpened() || IsUnlinked() || IsDriveGoingAway();
}

AERROR FileUpload::UploadNow(const std::shared_ptr<_FS_HANDLE_EXT>& handle) {
  if (!handle) return AERROR::INVALID_HANDLE;
  return UploadOnThisThread(DupHandle(handle), true, nullptr);
}

AERROR FileUpload::UploadUnannounced(std::string* message) {
  return UploadOnThisThread(OpenJobHandle(), false, message);
}

// Closes `handle` at its end.
AERROR FileUpload::UploadOnThisThread(std::shared_ptr<_FS_HANDLE_EXT> handle, bool announce,
                                      std::string* message) {
  if (const AERROR refusal = jobs().BeginUploadNow(handle, UploadDrainBudgetMs())) {
    CloseHandle(handle.get());
    if (refusal == AERROR::PENDING) QueueUploadJob("UploadNow");
    return refusal;
  }
  const ScopeExit finish([&] {
    CloseHandle(handle.get());
    jobs().EndUploadNow();
    AfterJobEnded();
  });
  HoldContentForUpload();
  Transfer transfer(*this, handle);
  // An empty file is not worth a row in the list of uploads, unless it fails or has one.
  const bool shown = announce && (transfer.item.size > 0 || HasUploadRow());
  if (shown) ReportUploadBegin(UPLOAD_TYPE::kSync);
  const AERROR result = SendOnce(transfer);
  if (result == AERROR::SUCCESS) observer().OnUploadedNow();
  if (shown || (announce && result != AERROR::SUCCESS)) {
    if (!shown) ReportUploadBegin(UPLOAD_TYPE::kSync);
    ReportTransferEnd(transfer, UPLOAD_TYPE::kSync, result);
  }
  if (message) *message = transfer.message;
  return result;
}

AERROR FileUpload::SendOnce(Transfer& transfer) {
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  const std::shared_ptr<FileUpload> folder = transfer.folder.lock();
  _FS_FILE_V2 item = transfer.item;
  transfer.message.clear();
  transfer.hopeless = !protocol || !folder || !IsCacheOpened();

  AERROR result = PrepareToPut(transfer);
  const bool sending = result == AERROR::SUCCESS;
  if (sending) folder->BeginChildUpload();
  const ScopeExit end([&] {
    if (sending) folder->EndChildUpload();
  });
  if (sending) result = Put(transfer, *protocol, item);
  if (result != AERROR::SUCCESS && !transfer.handle->IsOpened()) result = AERROR::UPLOAD_CANCELED;
  if (result != AERROR::SUCCESS && server().ids_are_paths && transfer.handle->position > 0 &&
      item.id.empty()) {
    item.id = JoinPath(transfer.parent_id, item.name);  // There lies the part that has arrived.
  }
  if (sending && result != AERROR::SUCCESS) own_writes().NoteDoubt();
  leftovers().SettlePut(transfer, item, result);
  if (sending && !HasEverBegunPut() && !HasDeferredMove()) own_writes().NoteNewName();

  if (result == AERROR::SUCCESS) {
    own_writes().Settle();
    ApplySuccess(transfer, *protocol, std::move(item));
    return result;
  }
  TS_LOG(ERROR, kLogFileSystem, "AsyncJobUpload: Upload failed: %s. Protocol returns %s (%s)",
         transfer.path.c_str(), transfer.message.c_str(), GetAERRORA(result));
  if (transfer.IsNameTaken(result) && HasDeferredMove()) {
    SendUnderNewName();  // The move would take the other file along.
    transfer.superseded = true;
  }
  if (sending && result == AERROR::UPLOAD_CANCELED) {
    unsent().SettleCutPut(*protocol, transfer, item);
  }
  return result;
}

// Nothing may be sent before it is our turn and all of the content is here: an earlier delete would
// remove the new file, and some servers empty their copy as soon as the transfer begins.
AERROR FileUpload::PrepareToPut(Transfer& transfer) {
  if (transfer.hopeless) {
    TS_LOG(ERROR, kLogFileSystem, "AsyncJobUpload: %s not found. Upload %s has failed.",
           IsCacheOpened() ? "Folder or connector" : "Cache", transfer.path.c_str());
    return AERROR::FAILED;
  }
  const auto given_up = [&] { return IsGivenUp(*transfer.handle); };
  if (!transfer.ticket->Wait(UploadDrainBudgetMs(), given_up)) {
    return given_up() ? AERROR::UPLOAD_CANCELED : AERROR::TIMEDOUT;
  }
  if (!transfer.handle->IsOpened() || IsDriveGoingAway()) return AERROR::UPLOAD_CANCELED;
  if (const AERROR refusal = CheckOthersWork(transfer)) return refusal;
  if (IsUnlinked()) return AERROR::SUCCESS;
  if (!transfer.item.id.empty() && !IsContentCached()) {
    TS_LOG(DEBUG, kLogFileSystem,
           "AsyncJobUpload: If file does not fully written, fill data from server.");
    const AERROR result = FillEmptySectors(transfer.handle);
    if (result != AERROR::SUCCESS) return AERROR::FILE_WRITE_FAILED;  // The next attempt may do.
    unsent().RefreshUnsentRecord();
  }
  return SecureContent(transfer);
}

// Where an upload writes in place, the cached content is the only copy until all of it has arrived.
// Neither the deletion of the cache's folder nor a power cut may take it in that time.
AERROR FileUpload::SecureContent(Transfer& transfer) {
  const std::shared_ptr<ICacheObj> object = GetCacheObject();
  transfer.content = object ? object->HoldFile() : nullptr;
  if (!transfer.content) return AERROR::CACHE_READ_FAILED;
  if (server().writes_in_place && !transfer.item.id.empty()) {
    // A disk that refuses, which is logged, must not keep the content from the server as well.
    static_cast<void>(unsent().SyncUnsent());
  }
  return AERROR::SUCCESS;
}

AERROR FileUpload::Put(Transfer& transfer, IProtocol_V2& protocol, _FS_FILE_V2& item) {
  transfer.is_new = IsNewToServer();
  if (!leftovers().BeginPut()) return AERROR::UPLOAD_CANCELED;
  own_writes().NoteNewName(false);  // From now on it may be ours.
  IFileSystemInternal& file_system = *GetFileSystem();
  long long failed_size = -1;
  const bool follows_failure = file_system.TakeFailedInplacePut(transfer.path, failed_size);

  TS_LOG(DEBUG, kLogFileSystem, "AsyncJobUpload: Upload %s(%s) - %lld bytes", item.name.c_str(),
         item.id.c_str(), item.size);
  PreventTimeoutCacheIO source(GetCacheObject());
  SentContent sent(transfer.item.size);
  NotedSource noted(source, sent);
  const auto send = [&](UPLOAD_FLAG flag) {
    transfer.handle->position = 0;
    const AERROR result = CallProtocol(protocol, &transfer.message, [&](char** msg) {
      return protocol.Upload(transfer.parent_id.c_str(), transfer.handle, &noted, &item, flag, msg);
    });
    if (transfer.handle->position != _FS_HANDLE::kNothingStored)
      own_writes().NoteSent(transfer.HasSentNothing() ? SentContent(sent.size()) : sent);
    return result;
  };
  AERROR result = send(transfer.is_new ? UPLOAD_FLAG::kNewName : UPLOAD_FLAG::kFileSystem);
  if (transfer.is_new && result == AERROR::ALREADY_EXISTS) {
    result = CheckNameIsOurs(transfer, protocol);
    if (result == AERROR::SUCCESS) result = send(UPLOAD_FLAG::kFileSystem);
  }
  if (result == AERROR::SUCCESS && !HasArrived(transfer, protocol, sent, item))
    result = AERROR::TIMEDOUT;
  const long long size = transfer.item.size;
  if (result == AERROR::SUCCESS && !IsUnlinked()) {
    own_writes().NoteOwnUpload(size);
    unsent().NoteServerCopyCut(false);
    if (follows_failure) {
      WatchAfterInplaceFailure(transfer.parent_id, transfer.item.name, size, failed_size);
    }
  }
  if (result == AERROR::SUCCESS || transfer.HasSentNothing()) return result;
  unsent().NoteServerCopyCut(!transfer.item.id.empty());
  if (server().writes_in_place) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "INPLACE-PUT-FAILED path=%s size=%lld result=%d -- the server may still apply this "
           "PUT's buffered writes; the next PUT of this path is watched afterwards (#1188)",
           transfer.path.c_str(), size, result);
    file_system.NoteFailedInplacePut(transfer.path, size);
  }
  return result;
}

// Something on the way may have confirmed an upload that never reached the server. That shows by
// the old version, which still stands there; unless the new one has its very size and time.
bool FileUpload::HasArrived(const Transfer& transfer, IProtocol_V2& protocol,
                            const SentContent& sent, const _FS_FILE_V2& stored) {
  if (server().lists_rounded_times || !KnownVersions().IsKnown(stored)) return true;
  const std::string& id = stored.id.empty() ? transfer.server_id : stored.id;
  bool whole = false;
  return stored.size == sent.size() &&
         sent.Compare(protocol, id, stored.size, transfer.handle, &whole) == AERROR::SUCCESS &&
         whole;
}

void FileUpload::ApplySuccess(Transfer& transfer, IProtocol_V2& protocol, _FS_FILE_V2 item) {
  TS_LOG(DEBUG, kLogFileSystem, "AsyncJobUpload: Transfer success: %s", transfer.path.c_str());
  if (IsUnlinked()) return;
  const std::vector<FileVersion> former = KnownVersions().versions;
  const bool left_its_name = MergeUploadedItem(transfer, protocol, item);
  if (IsUnlinked()) return;

  // Without a move to follow, what landed is only a copy under a name that the file has left. It
  // stays there, and the file stays modified, until an upload under the new name has landed.
  const bool abandoned = left_its_name && !HasDeferredMove();
  if (abandoned) leftovers().KeepAbandonedPut(transfer, item);
  transfer.superseded = jobs().HasPendingUploadJob();
  if (abandoned && !transfer.superseded) {
    TS_LOG(WARNING, kLogFileSystem,
           "AsyncJobUpload: renamed during upload and no deferred MOVE pending - keep dirty and "
           "re-upload as %s",
           SnapshotFilename().c_str());
    RequeuePendingUpload();
    transfer.superseded = true;
  }
  if (!transfer.superseded) {
    SetUnmodified();
    TrustContent();
  }
  if (server().listing_lags) own_writes().NoteFormerVersion(former.back());
  // Some services write into the documents that they are given.
  if (item.size != transfer.item.size) ReinitializeCache(false);
  if (!abandoned) leftovers().DeleteAbandonedPuts();
  QueueTimeSync("RequeueTimeSync");

  const std::string path = BuildPath('/');
  GetFileSystem()->InvalidateNegativeCacheExact(path.c_str());
  GetFileSystem()->InvalidateNegativeCacheChildren(ParentPath(path).c_str());
  DO_NOTIFY(NE_UPDATEITEM, path);
}

void FileUpload::ReportTransferEnd(const Transfer& transfer, UPLOAD_TYPE type, AERROR result) {
  if (!transfer.superseded)
    ReportUploadEnd(type, leftovers().EndUploadResultOf(result), transfer.message);
}

void FileUpload::AfterJobEnded() {
  // Without an object there is nothing to release; with unsent content this changes nothing.
  static_cast<void>(SetCacheMode(kCacheRead));
  if (const std::shared_ptr<FileUpload> folder = GetParentNode()) folder->RelistIfOwed();
  PathOpChain::Instance().AskGuardsAgain();
  UpdateFreeSpace();
}
