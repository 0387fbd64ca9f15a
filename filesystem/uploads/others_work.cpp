// What an upload must not overwrite, nor a rename or delete take: what somebody else has saved
// unseen.
#include <algorithm>

#include "common/content_comparison.h"
#include "common/path.h"
#include "common/protocol_call.h"
#include "filesystem/base/folder_request.h"
#include "filesystem/base/interruptible_wait.h"
#include "filesystem/item/transfer_adapters.h"
#include "filesystem/serverops/server_op.h"
#include "filesystem/serverops/server_return.h"
#include "filesystem/uploads/file_upload.h"

void FileUpload::NoteConfirmedVersion(platform::TimePoint asked) {
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  // Who is just replacing the file counts on what is known of the place.
  if (protocol && !ServerPlaces::Instance().IsEmpty() && IsAtRest() && !jobs().IsHeldBack())
    ServerPlaces::Instance().Settle(*protocol, PlaceOnServer(), asked);
}

AERROR FileUpload::CheckOthersWorkThere(std::string* message, bool* in_doubt,
                                        const Patience& patience) {
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  const bool may_be_there = HasServerId() || (server().ids_are_paths && MayHaveLeftCopy());
  if (!may_be_there || !protocol) return AERROR::SUCCESS;
  const ReadBack extent = in_doubt ? ReadBack::kEnd : ReadBack::kAll;
  struct Answer {
    FoundCopy found;
    std::string message;
  };
  const auto check = [&] {
    const auto answer = std::make_shared<Answer>();
    const auto handle = NewHandle();
    const std::optional<AERROR> result = RunInterruptibly([this, self = GetSelf(), handle, answer,
                                                           extent] {
      return CheckServerVersion(PlaceOnServer(), handle, &answer->found, &answer->message, extent);
    });
    if (!result) {  // Nor is the server's copy read to its end.
      handle->SetClose();
      return AERROR::CANCEL;
    }
    *message = answer->message;
    if (in_doubt) *in_doubt = answer->found.in_doubt;
    return *result;
  };
  const auto look = [this, self = GetSelf()] {
    const AERROR result = AskServer();
    return IsNoWord(result) ? result : AERROR::SUCCESS;  // The check will tell what it means.
  };
  return FolderRequest::Explain(ServerReturn::Instance().Persist(*protocol, check, look, patience));
}

AERROR FileUpload::CheckServerVersion(const std::string& id,
                                      const std::shared_ptr<_FS_HANDLE>& handle, FoundCopy* found,
                                      std::string* message, ReadBack extent) {
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  if (!protocol || id.empty()) return AERROR::SUCCESS;

  found->item = ReadData(AsLastReported);  // Some services tell no more than "it is there".
  const AERROR result = LookBeforeChange(
      *protocol, [&] { return RefreshItem(*protocol, id, &found->item, message); });
  if (IsNotFound(result)) found->item.ctx.clear();
  if (IsNotFound(result) || result == AERROR::NOT_SUPPORTED) return AERROR::SUCCESS;
  if (result != AERROR::SUCCESS) return result;
  const Whose whose = WhoseIs(*protocol, id, id, handle, found, extent);
  found->in_doubt = whose == Whose::kUndecided;
  return found->in_doubt ? AERROR::SUCCESS : ResultFor(whose, message);
}

std::string FileUpload::PlaceOnServer() {
  std::string id = BuildServerId();
  return id.empty() ? JoinPath(BuildParentServerId(), ReadData(ServerName)) : id;
}

ServerCopy FileUpload::KnownCopy(const std::string& place) {
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  ServerCopy copy = protocol ? ServerPlaces::Instance().KnownAt(*protocol, place) : ServerCopy();
  std::ranges::copy(KnownVersions(), std::back_inserter(copy.versions));
  return copy;
}

void FileUpload::DoubtPlace() {
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  if (protocol) ServerPlaces::Instance().NoteMayBeTaken(*protocol, PlaceOnServer());
}

void FileUpload::LeaveCopy(const std::string& place) {
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  if (!protocol || !HasServerId()) return;
  for (const FileVersion& version : KnownVersions())
    ServerPlaces::Instance().NoteVersion(*protocol, place, version);
}

Whose FileUpload::WhoseIs(IProtocol_V2& protocol, const std::string& place, const std::string& id,
                          const std::shared_ptr<_FS_HANDLE>& handle, FoundCopy* copy,
                          ReadBack extent) {
  const ServerCopy known = KnownCopy(place);
  const _FS_FILE_V2& found = copy->item;
  if (known.IsKnown(found)) return Whose::kOurs;
  const Whose whose = JudgeContent(protocol, id, &copy->item, [&] {
    const Whose sent = known.WhoseIs(protocol, id, found, handle, &copy->content, extent);
    // Somebody may have brought it there, or an upload was cut while more of it was under way than
    // is kept of its end.
    const bool is_alike =
        found.size == Size() || known.HasSentMore(unsent().ContentVersion(), found);
    if (sent != Whose::kOthers || !is_alike || (found.attr & kAttrFolder)) return sent;
    return CompareWithCache(protocol, id, found.size, handle, extent);
  });
  if (whose == Whose::kOurs)
    ServerPlaces::Instance().NoteVersion(protocol, place, {found.size, found.mtime});
  return whose;
}

Whose FileUpload::CompareWithCache(IProtocol_V2& protocol, const std::string& id, long long size,
                                   const std::shared_ptr<_FS_HANDLE>& handle, ReadBack extent) {
  if (size == 0) return Whose::kOurs;
  if (!IsContentCached()) return Whose::kOthers;
  const long long begin = extent == ReadBack::kEnd ? std::max(size - kReadBackEnd, 0LL) : 0;
  if (begin > 0 && server().reads_whole_files) return Whose::kUndecided;
  PreventTimeoutCacheIO ours(GetCacheObject());
  const AERROR result = CompareContent(protocol, id, begin, size, ours, handle);
  if (result == AERROR::ALREADY_EXISTS) return Whose::kOthers;
  if (result != AERROR::SUCCESS) return Whose::kUnknown;
  return begin > 0 ? Whose::kUndecided : Whose::kOurs;
}

bool FileUpload::MayHaveLeftCopy() {
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  return HasEverBegunPut() ||
         (protocol && ServerPlaces::Instance().KnownAt(*protocol, PlaceOnServer()).IsThere());
}

bool FileUpload::IsNewToServer() {
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  return !HasServerId() && !IsPutInFlight() &&
         !(protocol && ServerPlaces::Instance().KnownAt(*protocol, PlaceOnServer()).IsThere());
}
