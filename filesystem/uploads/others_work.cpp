// What an upload must not overwrite, nor a rename or delete take: what somebody else has saved
// unseen.
#include <algorithm>
#include <chrono>

#include "common/content_comparison.h"
#include "common/log.h"
#include "common/protocol_call.h"
#include "filesystem/item/transfer_adapters.h"
#include "filesystem/serverops/server_op.h"
#include "filesystem/uploads/file_upload.h"

namespace {

std::shared_ptr<_FS_HANDLE> HandleFor(const _FS_FILE_V2& item) {
  const auto handle = std::make_shared<_FS_HANDLE>();
  handle->context = item.ctx;
  return handle;
}

}  // namespace

// What was known of the file when a program opened it grows old as any record does, whether the
// program takes its time or the queue; and a name that was free as any listing. To look a new file
// up takes as long as to send a small one: that is worth it sooner only where each file in the
// queue takes longer than a record is trusted.
bool FileUpload::IsLastWordOld(const _ASYNCJOB::Wait& wait) {
  if (!IsNewToServer()) return IsRecordOld();
  const _FS_SETTINGS settings = GetConfig();
  const unsigned long long trusted_ms = settings.fileinfo_interval;
  const unsigned files_ahead = std::max(1u, _ASYNCJOB::uploads_ended - wait.uploads_ended);
  return platform::Now() - wait.since.time >
         std::chrono::milliseconds(
             std::min(files_ahead * trusted_ms, std::max(trusted_ms, settings.fetchasync)));
}

void FileUpload::NoteConfirmedVersion() {
  OwnWrites* const writes = own_writes_.Find();
  if (writes && !IsModified() && QueuedTimeJobs() == 0) writes->Settle();
}

void FileUpload::TakeOverLastWord(FileUpload& replaced) {
  observer().OnReplace(replaced);
  AdoptUpdateTime(replaced);
  if (replaced.own_writes().in_doubt()) own_writes().NoteDoubt();
  own_writes().TakeOver(replaced.KnownCopyForLater(replaced.ServerVersion().first));
}

// Only what a program has read or changed can be another version than it expects. Of any other file
// the record may hold a listing's time, cut to the day, which no look-up confirms.
AERROR FileUpload::CheckOthersWorkThere(std::string* message, bool always) {
  const bool may_be_there = HasServerId() || (server().ids_follow_names && HasEverBegunPut());
  if (!may_be_there || !(IsModified() || WasContentSeen())) return AERROR::SUCCESS;
  if (!always && !own_writes().in_doubt()) return AERROR::SUCCESS;
  return CheckServerVersion(BuildServerId(), NewHandle(), message);
}

AERROR FileUpload::CheckServerVersion(const std::string& id,
                                      const std::shared_ptr<_FS_HANDLE>& handle,
                                      std::string* message) {
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  if (!protocol || id.empty()) return AERROR::SUCCESS;

  _FS_FILE_V2 found = ReadData(AsLastReported);  // Some services tell no more than "it is there".
  const AERROR result = RefreshItem(*protocol, id, &found, message);
  NoteOutcome(*protocol, result);
  if (IsNotFound(result) || result == AERROR::NOT_SUPPORTED) return AERROR::SUCCESS;
  if (result != AERROR::SUCCESS) return result;
  const AERROR whose = CheckWhose(*protocol, id, found, handle);
  if (whose != AERROR::ALREADY_EXISTS) return whose;
  TS_LOG(WARNING, kLogFileSystem,
         "AsyncJobUpload: %s has been saved by somebody else since the last attempt - not "
         "overwriting it",
         BuildPath('/').c_str());
  *message = "Somebody else has saved this file meanwhile.";
  return AERROR::ALREADY_EXISTS;
}

ServerCopy FileUpload::KnownVersions() {
  ServerCopy copy{.server = server(), .versions = own_writes().former_versions()};
  copy.versions.push_back(LastVersion());
  if (IsNewTimeExpected()) {
    for (FileVersion& version : copy.versions) version.mtime.clear();
  }
  return copy;
}

ServerCopy FileUpload::KnownCopy() {
  ServerCopy copy = KnownVersions();
  PreventTimeoutCacheIO present(GetCacheObject());
  copy.sent = own_writes().GetSentContents(present);
  return copy;
}

// For a question that is asked long after the node has let go of the file. By then a change of ours
// to the file's time may have arrived that is only on its way now.
ServerCopy FileUpload::KnownCopyForLater(long long size, bool was_sent) {
  ServerCopy copy = KnownCopy();
  const bool sets_time = was_sent || (IsTimeChanged() && !IsModified());
  if (!sets_time || server().keeps_own_times) return copy;
  const std::string own = ReadData([](const _FS_FILE_EXT& data) { return data.mtime; });
  if (!own.empty()) copy.versions.push_back({size, TimeTextForServer(own), /*is_assumed=*/true});
  return copy;
}

// SUCCESS when an upload may go over it, ALREADY_EXISTS when it is somebody else's work,
// FILE_READ_FAILED when that can't be told.
AERROR FileUpload::CheckWhose(IProtocol_V2& protocol, const std::string& id,
                              const _FS_FILE_V2& found, const std::shared_ptr<_FS_HANDLE>& handle) {
  const ServerCopy known = KnownCopy();
  if (known.IsKnown(found)) return AERROR::SUCCESS;
  const AERROR result = known.CheckContent(protocol, id, found, handle);
  if (result == AERROR::SUCCESS)
    own_writes().NoteFormerVersion({found.size, found.mtime, false, /*is_leftover=*/true});
  const bool is_alike = found.size == Size() && !(found.attr & kAttrFolder);
  if (result != AERROR::ALREADY_EXISTS || !is_alike) return result;
  if (found.size == 0) return AERROR::SUCCESS;
  // Somebody may have brought the same file there.
  PreventTimeoutCacheIO ours(GetCacheObject());
  ContentComparison comparison(ours, handle, found.size);
  const AERROR read = CallProtocol(protocol, nullptr, [&](char** msg) {
    return protocol.Read(id.c_str(), 0, found.size, handle, &comparison, msg);
  });
  if (comparison.differs()) return AERROR::ALREADY_EXISTS;
  return read == AERROR::SUCCESS ? read : AERROR::FILE_READ_FAILED;
}

DeletedFileCheck FileUpload::KnowDeletedFile(const _FS_FILE_V2& item, bool was_sent) {
  ServerCopy known = KnownCopyForLater(item.size, was_sent);
  known.versions.push_back({item.size, item.mtime});
  return [known = std::move(known), connector = GetProtocol(), id = item.id,
          handle = HandleFor(item), sending = IsPutInFlight() ? shared_from_this() : nullptr](
             const _FS_FILE_V2& found) mutable {
    if (known.IsKnown(found)) return AERROR::SUCCESS;
    // Its upload has ended since.
    if (const auto sent = std::exchange(sending, nullptr)) known.sent = sent->KnownCopy().sent;
    const AERROR result =
        connector ? known.CheckContent(*connector, id, found, handle) : AERROR::CANCEL;
    return result == AERROR::FILE_READ_FAILED ? AERROR::TIMEDOUT : result;  // To be asked again.
  };
}

DeletedFileCheck FileUpload::KnowLeftover(const _FS_FILE_V2& item, bool only_part) {
  return [known = KnownCopy(), connector = GetProtocol(), id = item.id, handle = HandleFor(item),
          only_part](const _FS_FILE_V2& found) {
    bool is_whole = false;
    const AERROR result =
        connector ? known.CheckContent(*connector, id, found, handle, &is_whole) : AERROR::CANCEL;
    const bool is_to_stay = result == AERROR::ALREADY_EXISTS || (only_part && is_whole);
    return is_to_stay ? AERROR::FILE_NOT_FOUND : result;
  };
}

bool FileUpload::IsNewToServer() { return own_writes().has_new_name() && !HasServerId(); }
