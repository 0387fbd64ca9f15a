#include "filesystem/uploads/transfer.h"

#include <utility>

#include "common/log.h"
#include "common/path.h"
#include "common/protocol_call.h"
#include "common/scope_exit.h"
#include "filesystem/base/interruptible_wait.h"
#include "filesystem/item/transfer_adapters.h"
#include "filesystem/serverops/sent_content.h"
#include "filesystem/serverops/taken_names.h"
#include "filesystem/uploads/file_upload.h"

namespace {

// The source of an upload, which notes what the connector takes. When the upload is to end there is
// nothing more: the content may be changed from then on.
class NotedSource final : public ICacheIO {
 public:
  NotedSource(ICacheIO& source, SentContent& sent, const _FS_HANDLE& upload)
      : source_(source), sent_(sent), upload_(upload) {}

  AERROR Read(_READDATA* request) override {
    if (!upload_.IsOpened()) return AERROR::INVALID_HANDLE;
    const AERROR result = source_.Read(request);
    if (result == AERROR::SUCCESS)
      sent_.Note(request->offset, {request->buffer, static_cast<size_t>(request->done)});
    return result;
  }
  AERROR Write(_WRITEDATA* request) override { return source_.Write(request); }

 private:
  ICacheIO& source_;
  SentContent& sent_;
  const _FS_HANDLE& upload_;
};

}  // namespace

Transfer::Transfer(FileUpload& node, std::shared_ptr<_FS_HANDLE_EXT> own_handle,
                   std::optional<Moment> queued)
    : handle(std::move(own_handle)),
      snapshot(node.SnapshotData()),
      path(node.BuildPath('/')),
      server_id(node.BuildServerId()),
      parent_id(node.BuildParentServerId()),
      folder(node.GetParentNode()),
      place(server_id.empty() ? JoinPath(parent_id, ServerName(snapshot)) : server_id),
      item(snapshot),
      node_(node),
      is_queued_(queued) {
  if (!item.id.empty()) item.id = server_id;
  if (node.server().ids_are_paths) {
    item.name = ServerName(snapshot);
  }
  for (std::string* time : {&item.ctime, &item.atime, &item.mtime})
    *time = node.TimeTextForServer(*time);
  if (item.size > 0) {
    handle->progress = [](long long total, long long done, double speed, void* context) {
      static_cast<FileUpload*>(context)->NoteTransferred(total, done, speed);
    };
    handle->progress_context = &node;
  }
  // The name is held as well as the id: a new file has no id, and must still come after the delete
  // of its predecessor and before that of its folder.
  const auto give_way = [weak = node.weak_from_this()](const GuardQuestion& question) {
    if (const std::shared_ptr<FileUpload> file = weak.lock()) file->GiveWay(question);
  };
  ticket.emplace(PathOpChain::Instance().QueueUpload(node.GetMountPoint(), server_id,
                                                     parent_id + "/" + item.name,
                                                     queued.value_or(Moment()), give_way));
  node.jobs().NoteUploadPlace(place);
}

bool Transfer::HasSentNothing() const {
  return handle->position == _FS_HANDLE::kNothingStored || (item.size > 0 && handle->position == 0);
}

bool Transfer::HasLeftNothing(AERROR result) const {
  // Such a server has made the file, or emptied it, before it takes the first byte.
  const bool may_be_empty = result == AERROR::UPLOAD_CANCELED && node_.server().writes_in_place;
  return may_be_empty ? handle->position == _FS_HANDLE::kNothingStored : HasSentNothing();
}

bool Transfer::IsGivenUp() const {
  return !handle->IsOpened() || node_.IsUnlinked() || node_.GetFileSystem()->IsGoingAway();
}

// Somebody may save the file while a busy server has us wait, so each repeat begins with a look.
AERROR Transfer::Send() {
  const std::shared_ptr<IProtocol_V2> protocol = node_.GetProtocol();
  if (!protocol) return SendOnce();
  begun_ = platform::Now();
  // Thousands of deletes may stand before it, for which no server is busy.
  ticket->Wait(is_queued_ ? kNoTimeLimit.count() : node_.UploadDrainBudgetMs(),
               [this] { return IsGivenUp(); });
  std::optional<AERROR> last;
  const auto give_up = [this] { return IsGivenUp() || node_.jobs().IsCancelled(); };
  Patience patience = ForPromise(give_up);
  patience.busy_calls = 3;
  // All other failures have their attempts in SendWithRetries.
  const auto send = [&] {
    node_.jobs().SetUploadPauses(false);
    last = SendOnce();
    node_.jobs().SetUploadPauses(MayCallAgain(*last));
    return MayCallAgain(*last) ? *last : AERROR::SUCCESS;
  };
  const auto look = [&] {
    const AERROR result = Ask([this] { return node_.AskServer(); });
    return result == AERROR::RETRY ? result : AERROR::SUCCESS;
  };
  static_cast<void>(ServerReturn::Instance().Persist(*protocol, send, look, patience));
  node_.jobs().SetUploadPauses(false);
  return MayCallAgain(*last) ? AERROR::FILE_WRITE_FAILED : *last;
}

AERROR Transfer::SendOnce() {
  const std::shared_ptr<IProtocol_V2> protocol = node_.GetProtocol();
  const std::shared_ptr<FileUpload> parent = folder.lock();
  message.clear();
  cause = UPLOAD_CAUSE::kResult;
  may_pass = is_held_up = false;
  hopeless = !protocol || !parent || !node_.IsCacheOpened();

  AERROR result = Prepare(protocol.get());
  const bool prepared = result == AERROR::SUCCESS;
  if (prepared) parent->BeginChildUpload();
  const ScopeExit end([&] {
    if (prepared) parent->EndChildUpload();
  });
  if (prepared) result = CheckOthersWork(*protocol);  // As late as can be.
  const bool sending = result == AERROR::SUCCESS;
  _FS_FILE_V2 stored = item;
  if (sending) result = Put(*protocol, stored);
  if (sending && result != AERROR::SUCCESS) result = PutIntoLostFolder(*protocol, stored, result);
  if (result != AERROR::SUCCESS && !handle->IsOpened()) result = AERROR::UPLOAD_CANCELED;
  if (sending && result != AERROR::SUCCESS && node_.server().ids_are_paths &&
      !HasLeftNothing(result) && stored.id.empty()) {
    stored.id = JoinPath(parent_id, stored.name);  // There lies the part that has arrived.
  }
  // Somebody else has saved a file there, or may do so before the next attempt.
  if (prepared && result != AERROR::SUCCESS)
    ServerPlaces::Instance().NoteMayBeTaken(*protocol, place);
  result = Conclude(protocol.get(), stored, result);
  if (sending && result == AERROR::UPLOAD_CANCELED)
    node_.unsent().SettleCutPut(*protocol, *this, stored);
  return result;
}

AERROR Transfer::Conclude(IProtocol_V2* protocol, const _FS_FILE_V2& stored, AERROR result) {
  node_.leftovers().SettlePut(*this, stored, result);
  if (result == AERROR::SUCCESS) {
    ApplySuccess(*protocol, stored);
    return result;
  }
  TS_LOG_AT(node_.jobs().GivesWay() ? LOGLEVEL::MESSAGE : LOGLEVEL::ERROR, kLogFileSystem,
            "AsyncJobUpload: Upload failed: %s. Protocol returns %s (%s)", path.c_str(),
            message.c_str(), GetAERRORA(result));
  // The move would take the other file along. Where ids last, what somebody has saved is the same
  // file.
  const bool is_other =
      result == AERROR::ALREADY_EXISTS && (snapshot.id.empty() || node_.server().ids_are_paths);
  if (is_other && node_.HasDeferredMove() && node_.SendUnderNewName()) superseded = true;
  return result;
}

AERROR Transfer::LookAfterwards(AERROR result) {
  const std::shared_ptr<IProtocol_V2> protocol = node_.GetProtocol();
  const std::shared_ptr<FileUpload> parent = folder.lock();
  const bool may_have_landed = IsNoWord(result) || (may_pass && result != AERROR::SUCCESS);
  if (!may_have_landed || !protocol || !parent || hopeless || IsGivenUp() ||
      node_.jobs().IsCancelled())
    return result;

  const std::string last_message = std::exchange(message, {});
  const UPLOAD_CAUSE last_cause = std::exchange(cause, UPLOAD_CAUSE::kResult);
  const bool has_place = node_.server().ids_are_paths || !server_id.empty();
  AERROR look = has_place ? AskWhose() : AERROR::FILE_READ_FAILED;
  if (look == AERROR::ALREADY_EXISTS) return Conclude(protocol.get(), item, look);
  if (landed_) {
    parent->BeginChildUpload();
    const ScopeExit end([&] { parent->EndChildUpload(); });
    _FS_FILE_V2 stored = item;
    result = Put(*protocol, stored);
    return Conclude(protocol.get(), stored, result);
  }
  if (look == AERROR::FILE_READ_FAILED) look = Ask([this] { return node_.AskServer(); });
  // While others got no answer either, it may have come back since this upload began.
  awaits_server = IsNoWord(look) || ServerReturn::Instance().WasSilentSince(*protocol, begun_);
  message = last_message;
  cause = awaits_server ? UPLOAD_CAUSE::kAwaitsServer : last_cause;
  return result;
}

// Nothing may be sent before it is our turn and all of the content is here: an earlier delete would
// remove the new file, and some servers empty their copy as soon as the transfer begins.
AERROR Transfer::Prepare(IProtocol_V2* protocol) {
  if (hopeless) {
    TS_LOG(ERROR, kLogFileSystem, "AsyncJobUpload: %s not found. Upload %s has failed.",
           node_.IsCacheOpened() ? "Folder or connector" : "Cache", path.c_str());
    return AERROR::FAILED;
  }
  if (!ticket->ready()) {
    is_held_up = PathOpChain::Instance().IsHeldUp(node_.GetMountPoint(), place, begun_);
    return IsGivenUp() ? AERROR::UPLOAD_CANCELED : AERROR::TIMEDOUT;
  }
  if (!handle->IsOpened() || node_.GetFileSystem()->IsGoingAway()) return AERROR::UPLOAD_CANCELED;
  if (node_.IsUnlinked()) return AERROR::SUCCESS;  // Which Put() refuses.
  if (!item.id.empty() && !node_.IsContentCached()) {
    if (const AERROR refusal = CheckOthersWork(*protocol)) return refusal;
    TS_LOG(DEBUG, kLogFileSystem,
           "AsyncJobUpload: If file does not fully written, fill data from server.");
    const AERROR result = node_.FillEmptySectors(handle);
    if (result != AERROR::SUCCESS) return FailToRead(result);
    node_.unsent().RefreshUnsentRecord();
  }
  return SecureContent();
}

// What a colleague has locked or saved since is not overwritten.
AERROR Transfer::CheckOthersWork(IProtocol_V2& server) {
  if (node_.IsUnlinked()) return AERROR::SUCCESS;
  if (const auto holder = node_.GetFileSystem()->FindOtherLockHolder(path)) {
    message = "Locked by " + *holder;
    cause = UPLOAD_CAUSE::kLockedByOthers;
    return AERROR::ACCESS_DENIED;
  }
  return MustAsk(server) ? AskWhose() : AERROR::SUCCESS;
}

// However lately the file was looked up, unless the server compares the versions itself. Of a new
// file a taken name is refused, and asked for first only to send no large one in vain. Where it
// would be written over instead, all are asked for; as that takes as long as to send a small one,
// one listing answers for those that wait together.
bool Transfer::MustAsk(IProtocol_V2& server) const {
  constexpr long long kSmall = 1 << 20;
  const ServerTraits traits = node_.server();
  const ServerCopy known = ServerPlaces::Instance().KnownAt(server, place);
  if (known.IsThere() || known.may_be_taken) return true;
  if (!item.id.empty()) return !traits.compares_versions || item.ctx.empty();
  if (item.size > kSmall) return true;
  if (!traits.writes_in_place) return false;
  const std::chrono::milliseconds fresh(node_.GetConfig().fileinfo_interval);
  return ServerReturn::Instance().MayHaveMissedOthersWork(server,
                                                          PathOpChain::AskedAt(ticket->entry())) ||
         !node_.GetFileSystem()->HasWaitingFiles() ||
         TakenNames::Instance().MayHave(server, parent_id, item.name, fresh);
}

AERROR Transfer::AskWhose() {
  const std::string id = node_.server().ids_are_paths ? place : server_id;
  landed_.reset();
  FileUpload::FoundCopy found;
  const AERROR result = Ask([&] { return node_.CheckServerVersion(id, handle, &found, &message); });
  if (node_.server().compares_versions) item.ctx = found.item.ctx;
  if (result == AERROR::SUCCESS) NoteIfLanded(std::move(found.item), id, found.content);
  if (result == AERROR::ALREADY_EXISTS) cause = UPLOAD_CAUSE::kSavedByOthers;
  if (result == AERROR::SUCCESS && !landed_ && !handle->IsOpened()) return AERROR::UPLOAD_CANCELED;
  return result == AERROR::FILE_READ_FAILED ? FailToRead(result) : result;
}

AERROR Transfer::Ask(const std::function<AERROR()>& question) const {
  handle->only_asks = true;
  const ScopeExit end([this] { handle->only_asks = false; });
  return question();
}

// The server may have stored all of it, and only its answer has not come.
void Transfer::NoteIfLanded(_FS_FILE_V2 found, const std::string& id, unsigned long long content) {
  if (content != node_.unsent().ContentVersion()) return;
  landed_ = std::move(found);
  if (landed_->id.empty()) landed_->id = id;
}

// Where an upload writes in place, the cached content is the only copy until all of it has arrived.
// Neither the deletion of the cache's folder nor a power cut may take it in that time.
AERROR Transfer::SecureContent() {
  const std::shared_ptr<ICacheObj> object = node_.GetCacheObject();
  content_ = object ? object->HoldFile() : nullptr;
  if (!content_) return AERROR::CACHE_READ_FAILED;
  if (node_.server().writes_in_place && !item.id.empty()) {
    // A disk that refuses, which is logged, must not keep the content from the server as well.
    static_cast<void>(node_.unsent().SyncUnsent());
  }
  return AERROR::SUCCESS;
}

AERROR Transfer::Put(IProtocol_V2& protocol, _FS_FILE_V2& stored) {
  const ServerCopy known = ServerPlaces::Instance().KnownAt(protocol, place);
  is_new = item.id.empty() && !known.IsThere();
  if (!node_.leftovers().BeginPut()) return AERROR::UPLOAD_CANCELED;
  TS_LOG(DEBUG, kLogFileSystem, "AsyncJobUpload: Upload %s(%s) - %lld bytes", stored.name.c_str(),
         stored.id.c_str(), stored.size);
  const AERROR result = PutContent(protocol, stored);
  if (!node_.server().writes_in_place) return result;
  if (result == AERROR::SUCCESS) {
    // What an attempt has left may also cut off what it has brought.
    may_be_overwritten_ = platform::Now() < known.late_until &&
                          (landed_ || known.HasSent(node_.unsent().ContentVersion()));
  } else if (!HasSentNothing()) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "INPLACE-PUT-FAILED path=%s size=%lld result=%d -- the server may still apply this "
           "PUT's buffered writes; the next PUT of this path is watched afterwards (#1188)",
           path.c_str(), item.size, result);
  }
  return result;
}

// Somebody may have renamed or deleted the folder. No further attempt would mend that, and each
// keeps one of the few threads for long.
AERROR Transfer::PutIntoLostFolder(IProtocol_V2& protocol, _FS_FILE_V2& stored, AERROR result) {
  const std::shared_ptr<FileUpload> parent = folder.lock();
  const bool is_heard = result != AERROR::TIMEDOUT && result != AERROR::PENDING &&
                        result != AERROR::ALREADY_EXISTS && result != AERROR::SERVER_CONNECT_FAILED;
  if (!is_heard || !parent || IsGivenUp()) return result;
  bool is_back = false;
  const AERROR there = parent->BringBackFolder(begun_, &is_back);
  if (IsNotFound(there)) return AERROR::PATH_NOT_FOUND;
  if (there != AERROR::SUCCESS || !is_back || IsGivenUp()) return result;
  ServerPlaces::Instance().NoteMayBeTaken(protocol, place);  // By whoever else has come back.
  if (const AERROR refusal = CheckOthersWork(protocol)) return refusal;
  stored = item;
  return Put(protocol, stored);
}

AERROR Transfer::PutContent(IProtocol_V2& protocol, _FS_FILE_V2& stored) {
  const auto has_landed = [&] {
    if (!landed_) return false;
    stored = *landed_;
    handle->position = item.size;
    return true;
  };
  if (has_landed()) return AERROR::SUCCESS;
  PreventTimeoutCacheIO source(node_.GetCacheObject());
  SentContent sent(item.size, node_.unsent().ContentVersion());
  NotedSource noted(source, sent, *handle);
  const auto send = [&](UPLOAD_FLAG flag) {
    handle->position = 0;
    node_.jobs().BeginSending();
    const AERROR result = CallProtocol(protocol, &message, [&](char** msg) {
      return protocol.Upload(parent_id.c_str(), handle, &noted, &stored, flag, msg);
    });
    has_sent_former = node_.jobs().HasSentFormerContent();
    ServerReturn::Instance().NoteOutcome(protocol, result);
    if (handle->position != _FS_HANDLE::kNothingStored) {
      SentContent left = HasSentNothing() ? SentContent(sent.size(), sent.version()) : sent;
      if (result != AERROR::SUCCESS && !has_sent_former) left.KeepEnd(source);
      ServerPlaces::Instance().NoteSent(
          protocol, place, std::move(left),
          result != AERROR::SUCCESS && node_.server().writes_in_place && !HasSentNothing());
    }
    return result;
  };
  AERROR result = send(is_new ? UPLOAD_FLAG::kNewName : UPLOAD_FLAG::kFileSystem);
  if (result == AERROR::ALREADY_EXISTS) {
    // Else it isn't the version that was last seen.
    const bool is_other = is_new || stored.id != item.id;
    result = is_other ? CheckNameIsOurs(protocol, stored) : AskWhose();
    // A server that gives a file a new tag at each look would refuse it for ever.
    if (result == AERROR::SUCCESS && !has_landed()) result = send(UPLOAD_FLAG::kBrowser);
    if (result != AERROR::SUCCESS) stored.id = item.id;
  }
  if (result == AERROR::SUCCESS && !node_.server().ids_are_paths && !stored.id.empty()) {
    ServerPlaces::Instance().Move(protocol, place, stored.id);
    place = stored.id;
    node_.jobs().NoteUploadPlace(place);
  }
  const bool is_lost = result == AERROR::SUCCESS && !landed_ && !HasArrived(protocol, sent, stored);
  return is_lost ? AERROR::TIMEDOUT : result;
}

// After a refusal, for which `stored` may name what has the name. But the server may have been
// given this very file, and only its answer have been lost; and some servers refuse every new file
// that must be new.
AERROR Transfer::CheckNameIsOurs(IProtocol_V2& protocol, const _FS_FILE_V2& stored) {
  const std::string& id = stored.id.empty() && node_.server().ids_are_paths ? place : stored.id;
  FileUpload::FoundCopy found;
  AERROR result = id.empty() ? AERROR::NOT_SUPPORTED : LookUpItem(protocol, id, item, &found.item);
  if (IsNotFound(result)) return AERROR::SUCCESS;
  if (result == AERROR::SUCCESS) {
    result = ResultFor(node_.WhoseIs(protocol, place, id, handle, &found));
    if (result == AERROR::SUCCESS) NoteIfLanded(std::move(found.item), id, found.content);
    if (result == AERROR::SUCCESS) return result;
  }
  if (result != AERROR::ALREADY_EXISTS && result != AERROR::NOT_SUPPORTED) {
    handle->position = _FS_HANDLE::kNothingStored;  // The next attempt must ask again.
    return FailToRead(result);
  }
  return ResultFor(Whose::kOthersName, &message);
}

// Something on the way may have confirmed an upload that never reached the server. That shows by
// the old version, which still stands there; unless the new one has its very size and time.
bool Transfer::HasArrived(IProtocol_V2& protocol, const SentContent& sent,
                          const _FS_FILE_V2& stored) {
  if (node_.server().lists_rounded_times || !node_.KnownCopy(place).IsKnown(stored)) return true;
  const std::string& id = stored.id.empty() ? server_id : stored.id;
  bool is_whole = false;
  return stored.size == sent.size() &&
         sent.Compare(protocol, id, stored.size, handle, &is_whole) == Whose::kOurs && is_whole;
}

void Transfer::ApplySuccess(IProtocol_V2& protocol, _FS_FILE_V2 stored) {
  TS_LOG(DEBUG, kLogFileSystem, "AsyncJobUpload: Transfer success: %s", path.c_str());
  has_sent_former = node_.jobs().HasSentFormerContent();  // Also where a look has found it there.
  if (node_.IsUnlinked()) return;
  const FileVersion former = node_.KnownVersions().front();
  const bool left_its_name = node_.MergeUploadedItem(*this, protocol, stored);
  if (node_.IsUnlinked()) return;
  has_sent_former = node_.jobs().HasSentFormerContent();  // The server may have taken its time.
  // Without a move to follow, what landed is only a copy under a name that the file has left. It
  // stays there, and the file stays modified, until an upload under the new name has landed.
  const bool abandoned = left_its_name && !node_.HasDeferredMove();
  // Not earlier: a delete must know what has landed at any moment.
  if (!abandoned) ServerPlaces::Instance().NoteLanded(protocol, place);
  if (may_be_overwritten_ && !left_its_name) node_.WatchForLateWrites();
  if (left_its_name) node_.leftovers().KeepAbandonedPut(*this, stored);
  superseded = has_sent_former || node_.jobs().HasPendingUploadJob();
  if (abandoned && !superseded) {
    TS_LOG(WARNING, kLogFileSystem,
           "AsyncJobUpload: renamed during upload and no deferred MOVE pending - keep dirty and "
           "re-upload as %s",
           node_.SnapshotFilename().c_str());
    node_.RequeuePendingUpload();
    superseded = true;
  }
  if (!superseded) {
    node_.SetUnmodified();
    node_.TrustContent();
  }
  if (node_.server().listing_lags)
    ServerPlaces::Instance().NoteVersion(protocol, node_.PlaceOnServer(), former);
  // Some services write into the documents that they are given.
  if (stored.size != item.size && !has_sent_former) node_.ReinitializeCache(false);
  if (!left_its_name) node_.leftovers().DeleteAbandonedPuts();
  node_.QueueTimeSync("RequeueTimeSync");

  const std::string now = node_.BuildPath('/');
  node_.GetFileSystem()->InvalidateNegativeCacheExact(now.c_str());
  node_.GetFileSystem()->InvalidateNegativeCacheChildren(ParentPath(now).c_str());
  node_.DO_NOTIFY(NE_UPDATEITEM, now);
}
