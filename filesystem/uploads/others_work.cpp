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
  if (protocol && !ServerPlaces::Instance().IsEmpty() && IsAtRest())
    ServerPlaces::Instance().Settle(*protocol, PlaceOnServer(), asked);
}

AERROR FileUpload::CheckOthersWorkThere(std::string* message, const Patience& patience) {
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  const bool may_be_there = HasServerId() || (server().ids_follow_names && HasEverBegunPut());
  if (!may_be_there || !protocol) return AERROR::SUCCESS;
  const auto check = [&] {
    const auto told = std::make_shared<std::string>();
    const auto handle = NewHandle();
    const std::optional<AERROR> result = RunInterruptibly([this, self = GetSelf(), handle, told] {
      FoundCopy found;
      return CheckServerVersion(BuildServerId(), handle, &found, told.get());
    });
    if (!result) handle->SetClose();  // Nor is the server's copy read to its end.
    if (result) *message = *told;
    return result.value_or(AERROR::CANCEL);
  };
  const auto look = [this, self = GetSelf()] {
    const AERROR result = AskServer();
    return IsNoWord(result) ? result : AERROR::SUCCESS;  // The check will tell what it means.
  };
  return FolderRequest::Explain(ServerReturn::Instance().Persist(*protocol, check, look, patience));
}

AERROR FileUpload::CheckServerVersion(const std::string& id,
                                      const std::shared_ptr<_FS_HANDLE>& handle, FoundCopy* found,
                                      std::string* message) {
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  if (!protocol || id.empty()) return AERROR::SUCCESS;

  found->item = ReadData(AsLastReported);  // Some services tell no more than "it is there".
  const AERROR result = LookBeforeChange(
      *protocol, [&] { return RefreshItem(*protocol, id, &found->item, message); });
  if (IsNotFound(result)) found->item.ctx.clear();
  if (IsNotFound(result) || result == AERROR::NOT_SUPPORTED) return AERROR::SUCCESS;
  if (result != AERROR::SUCCESS) return result;
  return ResultFor(WhoseIs(*protocol, id, id, handle, found), message);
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
                          const std::shared_ptr<_FS_HANDLE>& handle, FoundCopy* copy) {
  const ServerCopy known = KnownCopy(place);
  const _FS_FILE_V2& found = copy->item;
  if (known.IsKnown(found)) return Whose::kOurs;
  const Whose whose = JudgeContent(protocol, id, &copy->item, [&] {
    const Whose sent = known.WhoseIs(protocol, id, found, handle, &copy->content);
    // Somebody may have brought it there, or an upload was cut while more of it was under way than
    // is kept of its end.
    const bool is_alike =
        found.size == Size() || known.HasSentMore(unsent().ContentVersion(), found);
    if (sent != Whose::kOthers || !is_alike || (found.attr & kAttrFolder)) return sent;
    return CompareWithCache(protocol, id, found.size, handle);
  });
  if (whose == Whose::kOurs)
    ServerPlaces::Instance().NoteVersion(protocol, place, {found.size, found.mtime});
  return whose;
}

Whose FileUpload::CompareWithCache(IProtocol_V2& protocol, const std::string& id, long long size,
                                   const std::shared_ptr<_FS_HANDLE>& handle) {
  if (size == 0) return Whose::kOurs;
  if (!IsContentCached()) return Whose::kOthers;
  PreventTimeoutCacheIO ours(GetCacheObject());
  const AERROR result = CompareContent(protocol, id, 0, size, ours, handle);
  if (result == AERROR::ALREADY_EXISTS) return Whose::kOthers;
  return result == AERROR::SUCCESS ? Whose::kOurs : Whose::kUnknown;
}

bool FileUpload::IsNewToServer() {
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  return !HasServerId() && !IsPutInFlight() &&
         !(protocol && ServerPlaces::Instance().KnownAt(*protocol, PlaceOnServer()).IsThere());
}
