// What must not be overwritten by an upload that comes late: a file that a colleague has locked
// since it was opened here, and what somebody has saved since an earlier attempt failed, or while
// the upload waited behind others. Nor by that of a new file: another of its name that no
// listing has shown yet.
#include <algorithm>
#include <chrono>

#include "common/content_comparison.h"
#include "common/log.h"
#include "common/path.h"
#include "common/protocol_call.h"
#include "common/rfc3339.h"
#include "filesystem/item/transfer_adapters.h"
#include "filesystem/serverops/server_op.h"
#include "filesystem/uploads/file_upload.h"
#include "filesystem/uploads/transfer.h"

namespace {

// The server may still store what a failed attempt has sent, and its clock may be ahead of ours.
constexpr std::chrono::seconds kOwnLeftovers{120};
constexpr std::chrono::seconds kClockTolerance{10};  // Where an attempt has sent nothing.

}  // namespace

// Of new files there can be many, and to look one up takes as long as to send a small one. So that
// is done after a shorter wait only where the queue moves by less than a file a second.
void FileUpload::NoteLongWait(const _ASYNCJOB& job) {
  const std::chrono::seconds files_ahead(_ASYNCJOB::uploads_ended - job.queued.uploads_ended);
  const auto limit =
      IsNewToServer() ? std::clamp(files_ahead, kClockTolerance, kOwnLeftovers) : kClockTolerance;
  if (platform::Now() - job.queued.point <= limit || own_writes().unsent_since() != 0) return;
  own_writes().NoteUnsent(job.queued.time + limit.count());
}

// While the server was silent or the machine slept, a colleague may have worked.
void FileUpload::NoteFailedPut(const Transfer& transfer, AERROR result) {
  if (!transfer.HasSentNothing()) {
    const auto silent =
        std::chrono::round<std::chrono::seconds>(transfer.slept + transfer.unanswered);
    own_writes().NoteLeftovers(time(nullptr) + (kOwnLeftovers - silent).count());
  }
  // One that was cut off for a newer change is followed by the next at once.
  if (result == AERROR::UPLOAD_CANCELED && own_writes().unsent_since() == 0) return;
  NoteUnsentSinceLastWord(kClockTolerance);
}

void FileUpload::NoteUnsentSinceLastWord(std::chrono::seconds tolerance) {
  own_writes().NoteUnsent(UnsentSince(tolerance));
}

time_t FileUpload::UnsentSince(std::chrono::seconds tolerance) {
  if (const time_t noted = own_writes().unsent_since(); noted != 0) return noted;
  // A record in doubt has the earliest time of all, from which no age can be reckoned.
  const platform::TimePoint known_at = std::max(LastUpdateTime(), platform::TimePoint());
  const auto age = std::chrono::ceil<std::chrono::seconds>(platform::Now() - known_at);
  return time(nullptr) - (age - tolerance).count();
}

void FileUpload::NoteUnconfirmedVersion() {
  using std::chrono::seconds;
  NoteUnsentSinceLastWord(IsUploadUnconfirmed() ? kClockTolerance : seconds(0));
}

void FileUpload::NoteConfirmedVersion() {
  OwnWrites* const writes = own_writes_.Find();
  if (writes && !IsModified()) writes->Settle();
}

void FileUpload::TakeOverLastWord(FileUpload& replaced) {
  observer().OnReplace(replaced);
  AdoptUpdateTime(replaced);
  const bool overdue = own_writes().unsent_since() != 0;
  own_writes().NoteUnsent(replaced.own_writes().unsent_since());
  own_writes().InheritLeftovers(replaced.own_writes());
  if (overdue) NoteUnsentSinceLastWord(kClockTolerance);
}

AERROR FileUpload::CheckOthersWork(Transfer& transfer) {
  if (IsUnlinked()) return AERROR::SUCCESS;
  IFileSystemInternal& file_system = *GetFileSystem();
  const auto holder = file_system.FindOtherLockHolder(transfer.path);
  // Whoever has locked the file since may have saved it too.
  if (holder || file_system.WasLockedByOtherSince(transfer.path, LastUpdateTime())) {
    NoteUnsentSinceLastWord(std::chrono::seconds(0));
  }
  if (holder) {
    transfer.message = "Locked by " + *holder;
    return AERROR::ACCESS_DENIED;
  }
  std::string id = transfer.server_id;
  if (id.empty() && server().ids_are_paths) id = JoinPath(transfer.parent_id, transfer.item.name);
  const AERROR result = CheckServerVersion(id, transfer.item, transfer.handle, &transfer.message);
  return result == AERROR::FILE_READ_FAILED ? AERROR::TIMEDOUT : result;  // The next may succeed.
}

// Only what a program has read or changed can be another version than it expects. Of any other file
// the record may hold a listing's time, cut to the day, which no look-up confirms.
AERROR FileUpload::CheckOthersWorkThere(std::string* message) {
  if (!HasServerId() || !(IsModified() || WasContentSeen())) return AERROR::SUCCESS;
  return CheckServerVersion(BuildServerId(), SnapshotData(), NewHandle(), message);
}

AERROR FileUpload::CheckServerVersion(const std::string& id, const _FS_FILE_V2& ours,
                                      const std::shared_ptr<_FS_HANDLE>& handle,
                                      std::string* message) {
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  if (own_writes().unsent_since() == 0 || !protocol || id.empty()) return AERROR::SUCCESS;

  _FS_FILE_V2 found;
  const AERROR result = LookUpItem(*protocol, id, ours, &found, message);
  if (IsNotFound(result) || result == AERROR::NOT_SUPPORTED) return AERROR::SUCCESS;
  if (result != AERROR::SUCCESS) return result;
  CorrectUploadTime(found);
  // A rename of ours may have given the server's copy a new time. A file that replaces another
  // knows only that one's time. One without changes has no attempts that could blur its record.
  const bool modified = IsModified(), new_time = modified && IsNewTimeExpected();
  const bool known = ReadData([&](const _FS_FILE_EXT& data) {
    if (data.server_size == 0) return found.mtime == data.server_mtime;
    const bool same_time = server().lists_rounded_times
                               ? SameServerTime(found.mtime, data.server_mtime)
                               : found.mtime == data.server_mtime;
    return found.size == data.server_size && (new_time || same_time);
  });
  const time_t saved = RFC3339ToStatTime(ServerToLocalTime(found.mtime), StatTimesAreLocal());
  const bool in_time = saved <= own_writes().leftovers_until();
  const time_t ours_until =
      std::max(own_writes().unsent_since(), own_writes().older_leftovers_until());
  const bool is_old = known || (modified && saved <= ours_until);
  // Of a new file nothing has been sent, so that only its content can show what is there as ours.
  if (is_old && !IsNewToServer()) return AERROR::SUCCESS;
  const AERROR own = CheckIsOwnWork(*protocol, id, found, ours.size, handle, in_time);
  if (own != AERROR::ALREADY_EXISTS) return own;
  TS_LOG(WARNING, kLogFileSystem,
         "AsyncJobUpload: %s has been saved by somebody else since the last attempt - not "
         "overwriting it",
         BuildPath('/').c_str());
  *message = "Somebody else has saved this file meanwhile.";
  return AERROR::ALREADY_EXISTS;
}

// SUCCESS when the server's file is what an upload would send, or what an attempt has left of it;
// ALREADY_EXISTS when it is somebody else's; FILE_READ_FAILED when the server doesn't give it. The
// times don't tell where the server's clock is wrong. Where they do, `in_time`, both ends of a
// large file will do.
AERROR FileUpload::CheckIsOwnWork(IProtocol_V2& protocol, const std::string& id,
                                  const _FS_FILE_V2& found, long long size,
                                  const std::shared_ptr<_FS_HANDLE>& handle, bool in_time) {
  constexpr long long kSmall = 4 << 20, kEnd = 1 << 20;
  if (found.size == 0) return AERROR::SUCCESS;
  const bool may_be_part =
      (in_time || server().writes_in_place || !HasServerId()) && found.size < size;
  if (found.size != size && !may_be_part) return AERROR::ALREADY_EXISTS;
  PreventTimeoutCacheIO ours(GetCacheObject());
  ContentComparison comparison(ours, handle, size);
  const auto compare = [&](long long offset, long long length) {
    const AERROR result = CallProtocol(protocol, nullptr, [&](char** msg) {
      return protocol.Read(id.c_str(), offset, length, handle, &comparison, msg);
    });
    if (comparison.differs()) return AERROR::ALREADY_EXISTS;
    return result == AERROR::SUCCESS ? result : AERROR::FILE_READ_FAILED;
  };
  if (!in_time || found.size <= kSmall || server().reads_whole_files) return compare(0, found.size);
  const AERROR result = compare(0, kEnd);
  return result == AERROR::SUCCESS ? compare(found.size - kEnd, kEnd) : result;
}

IsDeletedFile FileUpload::KnowDeletedFile(time_t sent_until) {
  const time_t ours_until = std::max({UnsentSince(kClockTolerance), own_writes().leftovers_until(),
                                      sent_until != 0 ? sent_until + kClockTolerance.count() : 0});
  // We have sent nothing, so that another size is somebody else's.
  const bool one_size = !IsModified() && sent_until == 0;
  return [known = ReadData(AsLastReported), ours_until, one_size, true_times = StatTimesAreLocal(),
          traits = server()](const _FS_FILE_V2& found) {
    const time_t saved = RFC3339ToStatTime(
        traits.has_wall_clock_times ? AdjustServerTimeOffset(found.mtime) : found.mtime,
        true_times);
    const bool same_size = found.size == known.size;
    const bool same_time = found.mtime == known.mtime ||
                           (traits.lists_rounded_times && SameServerTime(found.mtime, known.mtime));
    if (same_size && same_time) return true;
    if (one_size && !same_size) return false;  // It may be emptied for a colleague's upload.
    return found.size == 0 || (!found.mtime.empty() && saved <= ours_until);
  };
}

bool FileUpload::IsNewToServer() { return own_writes().has_new_name() && !HasServerId(); }

// The server says so. But it may have been given this very file, and the connection have sent it
// again when the answer was lost; and some servers refuse every new file that must be new. Only
// where ids are paths can that be looked up.
AERROR FileUpload::CheckNameIsOurs(Transfer& transfer, IProtocol_V2& protocol) {
  const std::string id = JoinPath(transfer.parent_id, transfer.item.name);
  _FS_FILE_V2 found;
  AERROR result = server().ids_are_paths ? LookUpItem(protocol, id, transfer.item, &found)
                                         : AERROR::NOT_SUPPORTED;
  if (IsNotFound(result)) return AERROR::SUCCESS;
  if (result == AERROR::SUCCESS) {
    result = CheckIsOwnWork(protocol, id, found, transfer.item.size, transfer.handle);
    if (result == AERROR::SUCCESS) return result;
  }
  if (result != AERROR::ALREADY_EXISTS && result != AERROR::NOT_SUPPORTED) {
    transfer.handle->position = _FS_HANDLE::kNothingStored;  // The next attempt must ask again.
    return AERROR::TIMEDOUT;
  }
  TS_LOG(WARNING, kLogFileSystem,
         "AsyncJobUpload: somebody else has saved a file as %s - not overwriting it",
         transfer.path.c_str());
  transfer.message = "Somebody else has saved a file of this name.";
  return AERROR::ALREADY_EXISTS;
}
