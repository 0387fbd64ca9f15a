// Keeping the cached content of one version: no download and no change may mix it with another.
#include <algorithm>

#include "common/log.h"
#include "common/protocol_call.h"
#include "filesystem/base/interruptible_wait.h"
#include "filesystem/item/open_lookup.h"
#include "filesystem/operations/file_operation.h"
#include "platform/process.h"
#include "platform/tsfuse.h"

using std::chrono::milliseconds;

namespace {

bool HasEnded(pid_t process) { return process != 0 && !platform::IsProcessRunning(process); }

}  // namespace

bool FileOperation::HearsOfChanges() {
  const std::shared_ptr<FileUpload> folder = IsFolder() ? GetSelf() : GetParentNode();
  return server().reports_changes && folder && !(folder->Attributes() & kAttrUnreported);
}

// A download's thread calls this too, and must not come to hold the node's last reference.
std::shared_ptr<OpenLookup> FileOperation::StartLookup(milliseconds max_age) {
  std::unique_lock lock(use().open_lock);
  if (use().lookup && use().lookup->IsPending(max_age)) return use().lookup;
  lock.unlock();
  const std::shared_ptr<OpenLookup> lookup = StartQuestion(HoldsContent(), Answer::kMerge);
  lock.lock();
  return use().lookup = lookup;
}

std::shared_ptr<OpenLookup> FileOperation::StartQuestion(bool had_content, Answer to) {
  return OpenLookup::Start([=, weak = weak_from_this()] {
    const std::shared_ptr<FileOperation> node = Of(weak.lock());
    return node ? node->AskForVersion(had_content, to) : AERROR::CANCEL;
  });
}

AERROR FileOperation::AskForVersion(bool had_content, Answer to) {
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  if (!protocol) return AERROR::CANCEL;
  const platform::TimePoint asked = platform::Now();
  _FS_FILE_V2 found = ReadData(AsLastReported);
  const std::string id = found.id;
  if (id.empty()) return AERROR::FILE_NOT_FOUND;  // To many a server that would be its root.
  std::string message;
  AERROR result = RefreshItem(*protocol, id, &found, &message);
  // Where ids are paths it may be another file's.
  if ((server().ids_are_paths && IsMovePending()) || SnapshotId() != id) return AERROR::CANCEL;
  if (found.attr & kAttrFolder) result = AERROR::FILE_NOT_FOUND;  // It has taken the file's name.
  if (result == AERROR::SUCCESS && to == Answer::kShowTime) {
    if (!ConfirmRecord(found, asked, had_content) && !ChangedSince(asked))
      ShowTimeOfOtherVersion(found);
    return result;
  }
  if (result == AERROR::SUCCESS) {
    result = TakeLookupAnswer(found, asked, had_content);
    if (result != AERROR::SUCCESS) return result;
    NoteConfirmedVersion(asked);
    ConfirmDownloads(asked);
    if (use().last_opened == use().newest) use().opened_unconfirmed_at = platform::TimePoint::min();
    return result;
  }

  TS_LOG(WARNING, kLogFileSystem, "Open: refresh failed - %s: %s %s", SnapshotFilename().c_str(),
         GetAERRORA(result), message.c_str());
  // Or the kernel would serve the reader from the pages that it has kept.
  if (OpenLookup::IsRefusal(result)) DO_NOTIFY(NE_UPDATECONTENT, BuildPath('/'));
  if (const auto parent = IsNotFound(result) ? GetParentNode() : nullptr) {
    const std::shared_ptr<FileOperation> folder = parent->GetSelf();
    folder->OweRelist();
    folder->RelistIfOwed();
  }
  return result;
}

// PENDING when the record has changed since `asked` and may be the newer of the two;
// SHARING_VIOLATION for another version, while changes made here stand in its way.
AERROR FileOperation::TakeLookupAnswer(const _FS_FILE_V2& found, platform::TimePoint asked,
                                       bool had_content) {
  if (ConfirmRecord(found, asked, had_content)) {
    UpdateUnlessChangedSince(found, asked);
    if (!WasSavedAgain()) return AERROR::SUCCESS;
    std::lock_guard lock(use().change_lock);
    if (!IsContentAtRest()) return AERROR::SHARING_VIOLATION;
    if (WasSavedAgain()) ReplaceContent(/*is_same_version=*/false)();
    return AERROR::SUCCESS;
  }
  // The new time may be our own.
  if (QueuedTimeJobs() > 0 && KnownCopy().IsKnown(found)) return AERROR::SUCCESS;

  std::lock_guard lock(use().change_lock);
  if (!IsContentAtRest()) return AERROR::SHARING_VIOLATION;
  if (ChangedSince(asked)) return AERROR::PENDING;
  SetTimeUnchanged();  // A time that was set here belongs to the former version.
  Update(found, true);
  // Writers that have changed nothing have nothing to lose.
  if (IsDiscardDeferred()) ReplaceContent(/*is_same_version=*/false)();
  return AERROR::SUCCESS;
}

// After a success the cache object is of the server's version; it is a new one when that differs.
AERROR FileOperation::ConfirmVersion(milliseconds max_age, const std::function<bool()>& give_up) {
  for (;;) {
    if (!AwaitPendingMove([&] { return give_up() || IsWaitInterrupted(); })) return AERROR::CANCEL;
    const std::string id = SnapshotId();
    const AERROR result = StartLookup(max_age)->AwaitUnless(give_up);
    if (result == AERROR::SUCCESS || result == AERROR::NOT_SUPPORTED) return AERROR::SUCCESS;
    if (!IsMovePending() && SnapshotId() == id) return result;
  }
}

AERROR FileOperation::ConfirmBeforeDownload(const _FS_HANDLE& download) {
  if (!IsRecordOld()) return AERROR::SUCCESS;
  if (!HoldsContent()) {
    // The first bytes come beside the open's look-up, and are held back until its answer.
    std::lock_guard lock(use().open_lock);
    if (use().lookup && use().lookup->IsPending(kNoTimeLimit)) {
      use().unconfirmed_since = use().lookup->asked();
      return AERROR::SUCCESS;
    }
    if (server().reports_changes) return AERROR::SUCCESS;
  }
  return ConfirmVersion(kNoTimeLimit, [&] { return !download.IsOpened(); });
}

// Where a look-up costs as many round trips as a download, and that tells time and size as well.
bool FileOperation::IsFirstLook() {
  return server().lists_rounded_times && !server().reports_changes && IsRecordOld() &&
         !HoldsContent() && Size() > 0 && CanLookUp() && DownloadsTellVersion();
}

bool FileOperation::TakeFirstLook(long long size, const std::string& mtime,
                                  platform::TimePoint asked) {
  _FS_FILE_V2 found = ReadData(AsLastReported);
  found.size = size;
  found.ctime = found.atime = found.mtime = mtime;  // As a look-up tells them.
  if (!ConfirmRecord(found, asked, /*had_content=*/false)) return false;
  NoteConfirmedVersion(asked);
  return true;
}

// Without an answer the cached version will do. The upload of what is made of it then asks again,
// and so does a delete.
void FileOperation::ConfirmCachedVersion(milliseconds max_age) {
  const platform::TimePoint now = platform::Now();
  const auto ask = [&] {
    return StartLookup(max_age)->Await(OpenLookup::kPatience).value_or(AERROR::TIMEDOUT);
  };
  if (AwaitWord(ask, kForWhatIsKnown) == AERROR::SUCCESS) return;
  use().opened_unconfirmed_at = platform::Now();
  ConfirmDownloads(now);
}

// A program that has read all of the file, as a copy does, must learn of a save that has crossed
// the downloads. A small file whose bytes came at one go isn't worth a request of its own, once the
// server has told where it ends. How long the first took to come doesn't matter.
void FileOperation::ConfirmWholeRead(ICacheObj* object, bool is_last_chance) {
  constexpr long long kSmall = 1 << 20;
  constexpr milliseconds kOneGo{200};
  const UntoldDownloads untold = GetUntoldDownloads();
  if (untold.bytes == 0 || IsModified()) return;
  const bool at_one_go = untold.is_sized && untold.last - untold.first <= kOneGo;
  if (Size() <= kSmall && at_one_go) return;
  if (!is_last_chance && !(object && object->IsComplete())) return;
  ConfirmCachedVersion(std::chrono::duration_cast<milliseconds>(platform::Now() - untold.last));
}

AERROR FileOperation::AwaitWord(const std::function<AERROR()>& call, Patience patience) {
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  const std::shared_ptr<FileOperation> self = GetSelf();
  if (!self || !protocol || !HasServerId() || IsOfflineOnly()) return call();
  AERROR last = AERROR::SUCCESS;
  const auto call_once = [&] {
    last = call();
    // Many connectors have one word for all that fails.
    return last == AERROR::FILE_READ_FAILED ? AERROR::FAILED : last;
  };
  const auto look = [self] { return self->LookAgain(); };
  const AERROR result = ServerReturn::Instance().Persist(*protocol, call_once, look, patience);
  return result == AERROR::FAILED ? last : result;
}

// A rename or delete of our own may cross the question.
AERROR FileOperation::LookAgain() {
  const platform::TimePoint asked = platform::Now();
  const AERROR result = AskForVersion(HoldsContent(), Answer::kMerge);
  const bool is_crossed =
      result == AERROR::PENDING || (OpenLookup::IsRefusal(result) && ChangedSince(asked));
  return is_crossed || result == AERROR::CANCEL || result == AERROR::NOT_SUPPORTED ? AERROR::SUCCESS
                                                                                   : result;
}

bool FileOperation::HoldsUnconfirmedBytes() {
  return LastUpdateTime() < use().unconfirmed_since.load() && !IsModified() && HasServerId();
}

void FileOperation::NoteOpened(const std::string& program, bool reads, bool confirmed) {
  use().last_opened = use().newest.load();
  std::unique_lock lock(use().open_lock);
  Use::Program& known = use().programs[program];
  known.opened = use().last_opened;
  known.has_read |= reads;
  std::erase_if(known.processes, HasEnded);
  known.processes.insert(platform::tsfuse::RequestingPid());
  lock.unlock();
  use().opened_at = platform::Now();
  if (!confirmed) use().opened_unconfirmed_at = use().opened_at.load();
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  if (confirmed && protocol && !ServerPlaces::Instance().IsEmpty())
    ServerPlaces::Instance().NoteOpened(*protocol, PlaceOnServer());
}

// An open that has read nothing doesn't count: the file's time may still be that of a listing, cut
// to the minute.
bool FileOperation::IsReadInDoubt(const std::string& process) {
  if (!WasContentSeen() || !use_.Find()) return false;
  const auto program = FindProgram(process);
  return (program && program->has_read) || WasOpenedUnconfirmed();
}

bool FileOperation::WasOpenedUnconfirmed() {
  return use_.Find() && LastUpdateTime() < use().opened_unconfirmed_at.load();
}

std::optional<FileOperation::Use::Program> FileOperation::FindProgram(const std::string& name) {
  std::lock_guard lock(use().open_lock);
  const auto known = use().programs.find(name);
  if (known == use().programs.end() || std::ranges::all_of(known->second.processes, HasEnded))
    return std::nullopt;
  return known->second;
}

void FileOperation::TakeOverReaders(FileOperation& former) {
  Use& from = former.use();
  std::scoped_lock lock(from.open_lock, use().open_lock);
  use().programs = from.programs;
  use().opened_at = from.opened_at.load();
  use().opened_unconfirmed_at = from.opened_unconfirmed_at.load();
  use().newest = from.newest.load();
  use().last_opened = from.last_opened.load();
  NoteContentSeen();
}

void FileOperation::OnOtherVersionLocked(bool content_seen, bool is_others) {
  OutdateHandles(content_seen);
  if (content_seen && is_others && use_.Find()) ++use().newest;
}

unsigned FileOperation::ShownVersion() const {
  AwaitMerges();
  return 1U + others_version_;
}

std::function<void()> FileOperation::ReplaceContent(bool is_same_version) {
  if (!is_same_version && !IsFolder()) ++others_version_;  // A folder's time moves with each file.
  return FileUpload::ReplaceContent(is_same_version);
}

// `mv` to another disk reads a file and then deletes it.
Whose FileOperation::CheckVersionRead(const std::string& reader, bool is_save) {
  const auto is_newer = [&] {
    if (!use_.Find()) return false;
    std::lock_guard lock(use().change_lock);  // A look-up's answer may be half taken.
    const bool unconfirmed = use().opened_unconfirmed_at.load() >= use().opened_at.load();
    const unsigned newest = use().newest;
    const auto program = FindProgram(reader);
    return (program && program->opened != newest) || (unconfirmed && use().last_opened != newest);
  };
  const Whose whose = is_newer()                               ? Whose::kOthersSinceRead
                      : !IsModified() && KnownCopy().is_spared ? Whose::kOthers
                                                               : Whose::kOurs;
  if (whose == Whose::kOurs) return whose;
  const unsigned version = ShownVersion();
  std::lock_guard lock(use().open_lock);
  const unsigned told = std::exchange(use().programs[reader].told, is_save ? 0 : version);
  return told == version && !is_save ? Whose::kOurs : whose;
}

bool FileOperation::IsShownTimeDoubtful() {
  return !HearsOfChanges() && use_.Find() && use().opened_at.load() != platform::TimePoint::min() &&
         IsLookupDue(false);
}

void FileOperation::ConfirmShownTime() {
  // Whoever holds the file open for writing keeps the content that it has read.
  const auto lookup =
      HasProgramWriter() ? StartQuestion(true, Answer::kShowTime) : StartLookup(kNoTimeLimit);
  lookup->Await(OpenLookup::kPatience);
}

void FileOperation::RefreshBeforeMove(bool to_other_folder) {
  // However young the record is: a save that the move hides would never show.
  if (MovesKeepTimes(to_other_folder) || !HoldsContent() || !CanLookUp()) return;
  // A server that doesn't answer won't move the file either.
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  if (protocol && !ServerReturn::Instance().IsSilent(*protocol))
    StartLookup()->Await(OpenLookup::kPatience);
}

// Many services don't tell it in their answer to the move.
void FileOperation::LearnTimeAfterMove() {
  if (IsModified() && IsNewTimeExpected()) StartQuestion(true, Answer::kMerge);
}

// What is changed must be whole from then on: by the time of its upload the server may be away, or
// have another version, and only a complete file can be kept for the user. RETRY when it has turned
// out to be another version already.
AERROR FileOperation::PrepareForChange(const Change& change) {
  const auto never = [] { return false; };
  if (OpenCache(kCacheWrite) != AERROR::SUCCESS) return AERROR::FILE_WRITE_FAILED;
  const std::shared_ptr<ICacheObj> object = GetCacheObject();
  if (!object) return AERROR::FILE_WRITE_FAILED;
  const bool unconfirmed = change.handle.unconfirmed.exchange(false);
  if (!HasServerId() || IsOfflineOnly()) return AERROR::SUCCESS;

  AERROR result = AERROR::SUCCESS;
  if (change.remaining == 0) {
    if (!unconfirmed && !IsModified() && IsLookupDue(true)) ConfirmCachedVersion();
  } else if (!object->IsComplete() || HoldsUnconfirmedBytes()) {
    result = AwaitWord([&] { return FetchRest(*object, change.remaining); });
    // Only an answer from after the last byte shows that all are of one version.
    if (result == AERROR::SUCCESS) {
      use().unconfirmed_since = platform::Now();
      result = AwaitWord([&] { return ConfirmVersion({}, never); });
    }
  } else if (unconfirmed ||
             (!IsModified() && (GetUntoldDownloads().bytes > 0 || IsLookupDue(true)))) {
    ConfirmCachedVersion();  // Somebody may have saved the file since it was opened.
  }
  return object == GetCacheObject() ? result : AERROR::RETRY;
}

// However long it takes, while it moves at all.
AERROR FileOperation::FetchRest(ICacheObj& object, long long end) {
  return object.FillUpTo(end, this, IsRequestInterrupted, GetConfig().upload_drain_timeout);
}
