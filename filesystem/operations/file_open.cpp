// Opening a file, and the look at the server that goes with it.
#include "common/log.h"
#include "common/protocol_call.h"
#include "filesystem/base/interruptible_wait.h"
#include "filesystem/item/open_lookup.h"
#include "filesystem/operations/file_operation.h"
#include "filesystem/serverops/path_op_chain.h"

AERROR FileOperation::Open(char mode, const std::string& process,
                           std::shared_ptr<_FS_HANDLE_EXT>& handle) {
  if ((mode != kCacheRead && mode != kCacheWrite) || !GetProtocol()) return AERROR::OPEN_FAILED;
  // Counted first: whoever drops the node from the tree sees this open, or is seen here.
  ++program_handles_;
  const AERROR result = IsDropped() ? AERROR::FILE_NOT_FOUND : OpenCounted(mode, process, handle);
  if (result != AERROR::SUCCESS && --program_handles_ == 0) {
    EndFetches();
    if (cancelled_while_open_.exchange(false)) RemoveIfNeverUploaded();
  }
  return result;
}

bool FileOperation::IsDropped() const {
  return !IsFolder() && GetState() == FILE_STATE::DELETE_PENDING && !IsUnlinked();
}

AERROR FileOperation::OpenCounted(char mode, const std::string& process,
                                  std::shared_ptr<_FS_HANDLE_EXT>& handle) {
  const bool writing = mode == kCacheWrite;
  bool confirmed = true;
  std::shared_ptr<OpenLookup> lookup;
  if (writing) {
    if (const AERROR result = RefreshForWriting(&confirmed)) return result;
  } else if ((IsLookupDue(false) && !IsFirstLook()) ||
             (IsBeingSaved() && CanLookUp())) {  // A log may grow, say.
    lookup = StartLookup(std::chrono::milliseconds(GetConfig().fileinfo_interval));
    std::unique_lock lock(use().open_lock);
    use().open_lookup = lookup;
    lock.unlock();
    FetchHeadMeanwhile();
    // The kernel must know before this open where the file ends, and whether it may share the pages
    // of earlier ones.
    confirmed = AwaitOpenLookup();
    if (const AERROR refusal = AwaitRefusal(*lookup)) return refusal;
  }
  // Not while the server is silent, or the cached content may still have to be sent again.
  if (MayBeOutdatedUnseen() && !IsRecordOld() && IsAtRest() && !HasAnyOpened()) RefetchContent();
  if (IsDiscardDeferred()) ReinitializeCache(false);
  if (!writing) {
    if (const AERROR failure = AwaitFirstByte()) return failure;
    // As long as the kernel can still be told another size.
    ConfirmWholeRead(GetCacheObject().get(), /*is_last_chance=*/false);
  }
  if (!IsFolder()) NoteOpened(process, !writing, confirmed);

  if (writing) ++program_writers_;  // A change on the server drops any but these.
  if (writing && IsDropped()) {
    --program_writers_;
    return AERROR::FILE_NOT_FOUND;
  }
  AwaitMerges();  // Or one that hasn't seen this open would make its handle stale at once.
  handle = OpenHandle(writing ? _FS_HANDLE::kWrite : _FS_HANDLE::kRead, GetSelf(), process, lookup);
  handle->unconfirmed = writing && !confirmed;
  handle->context = GetContext();
  if (IsFolder()) return AERROR::SUCCESS;

  // In this order: an upload that ends just now sets the id before it clears the mark.
  if (writing && !IsModified() && !HasServerId() && process != "finder" &&
      !HasDriveFeature(FF_MODIFIED_BY_WRITE)) {
    SetModified();
  }
  const char cache_mode = writing || IsOfflineOnly() || IsModified() ? kCacheWrite : kCacheRead;
  if (!IsCacheOpened() && OpenCache(cache_mode) != AERROR::SUCCESS) {
    TS_LOG(MESSAGE, kLogFileSystem, "OpenCache failed for %s:%c", SnapshotFilename().c_str(), mode);
  }
  return AERROR::SUCCESS;
}

// Who opens a file mostly reads its first bytes. They come beside the look-up, and no program gets
// them before its answer, which discards those of another version.
void FileOperation::FetchHeadMeanwhile() {
  // Where listings round the times, the answer doesn't tell which of two versions has come; and a
  // second connection takes a sign-in there.
  const bool is_download_first = server().reports_changes && !server().misstates_sizes;
  if (server().lists_rounded_times || server().reads_whole_files || is_download_first) return;
  if (HoldsContent() || (!IsCacheOpened() && OpenCache(kCacheRead) != AERROR::SUCCESS)) return;
  if (const std::shared_ptr<ICacheObj> object = GetCacheObject()) object->FetchHead(this);
}

// A program that learns only as it reads that it gets nothing, as `cp` would, has emptied its
// target by then. This costs no request: the read that follows finds what has come. Both wait by
// the same rule.
AERROR FileOperation::AwaitFirstByte() {
  if (!CanLookUp() || Size() == 0 || server().reads_whole_files) return AERROR::SUCCESS;
  if (!IsCacheOpened() && OpenCache(kCacheRead) != AERROR::SUCCESS) return AERROR::SUCCESS;
  const auto fetch = [&] {
    // The object may just have been replaced by another version's.
    const std::shared_ptr<ICacheObj> object = GetCacheObject();
    if (!object) return AERROR::CANCEL;
    object->FetchHead(this);
    const AERROR result = object->FillUpTo(1, this, IsRequestInterrupted, GetConfig().readtimeout);
    return IsNotFound(result) ? AERROR::FAILED : result;  // The look after it lists the folder.
  };
  const AERROR result = AwaitWord(fetch);
  if (result == AERROR::SUCCESS || result == AERROR::CANCEL || result == AERROR::CACHE_NOT_OPENED)
    return AERROR::SUCCESS;
  if (IsNotFound(result)) return AERROR::FILE_NOT_FOUND;
  if (OpenLookup::IsRefusal(result)) return result;
  const auto message = TakeFetchFailure();
  // Only the disk can't hold it: reads go past the cache.
  if (!message && result != AERROR::TIMEDOUT) return AERROR::SUCCESS;
  ReportError(FS_EVENT::kRead, result, message.value_or(""));
  return AERROR::FILE_READ_FAILED;
}

bool FileOperation::IsLookupDue(bool for_writing) {
  // The end of the file must be known before it is open, and here the first bytes tell it.
  if (server().misstates_sizes && !for_writing && !HoldsContent()) return CanLookUp();
  if (IsFolder() || !IsRecordOld()) return false;
  // The first download tells of another version, but an empty file has none.
  if (GetState() == FILE_STATE::NEW && !for_writing && Size() > 0 && HearsOfChanges()) return false;
  return CanLookUp();
}

// While local work is under way the answer would not be taken, or the server can't give it yet.
bool FileOperation::CanLookUp() {
  return !IsFolder() && GetState() != FILE_STATE::DELETE_PENDING && HasServerId() &&
         !IsOfflineOnly() && IsContentAtRest() && !IsMovePending() &&
         !PathOpChain::Instance().IsPendingMove(GetMountPoint(), BuildServerId());
}

// A writer waits for the answer: a change to a stale version would be mixed with the new one. But
// what somebody saves while the server is silent was shown to nobody. So an unchanged file is soon
// opened as it is known, and the upload of what is made of it spares any other version.
AERROR FileOperation::RefreshForWriting(bool* confirmed) {
  AwaitOpenLookup();  // Or a reader's answer could make the new handle stale at once.
  if (!IsLookupDue(true)) return AERROR::SUCCESS;
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  if (protocol && ServerReturn::Instance().IsSilent(*protocol)) {
    *confirmed = false;
    return AERROR::SUCCESS;
  }
  std::unique_lock lock(use().open_lock);
  std::shared_ptr<OpenLookup> lookup = use().lookup;
  lock.unlock();
  // A silent server isn't asked again: for one `>` the kernel opens the file twice.
  const bool silent = lookup && lookup->IsPending(kNoTimeLimit) &&
                      !lookup->IsPending(OpenLookup::kPatience) && !ChangedSince(lookup->asked());
  if (!silent) lookup = StartLookup();
  const std::optional<AERROR> answer = lookup->Await(OpenLookup::kPatience);
  if (!answer && IsRequestInterrupted()) return AERROR::CANCEL;
  const AERROR result = answer.value_or(AERROR::TIMEDOUT);
  if (result == AERROR::SUCCESS || ChangedSince(lookup->asked())) return AERROR::SUCCESS;
  // Who has renamed a file is told at once that the server refuses or misses it.
  if (GetState() == FILE_STATE::NORMAL && OpenLookup::IsRefusal(result)) {
    return AwaitRefusal(*lookup);
  }
  TS_LOG(WARNING, kLogFileSystem,
         "Open: write-open refresh failed, opening with the cached metadata - %s: %s",
         SnapshotFilename().c_str(), GetAERRORA(result));
  *confirmed = false;
  return AERROR::SUCCESS;
}

bool FileOperation::AwaitOpenLookup() {
  if (!use_.Find()) return true;
  std::unique_lock lock(use().open_lock);
  const std::shared_ptr<OpenLookup> lookup = use().open_lookup.lock();
  const bool asked_again = lookup != use().lookup;
  lock.unlock();
  const auto is_answered = [](OpenLookup& question) {
    const std::optional<AERROR> result = question.Await(OpenLookup::kPatience);
    return result && (*result == AERROR::SUCCESS || OpenLookup::IsRefusal(*result));
  };
  if (!lookup || is_answered(*lookup)) return true;
  // An editor looks at the file's time before it saves. It must learn then of a newer version.
  return !asked_again && IsLookupDue(false) && is_answered(*StartLookup(kNoTimeLimit));
}

bool FileOperation::IsOpenLookupPending(const _FS_HANDLE_EXT& handle) {
  // A refusal must reach the reader too, so the kernel may not serve the pages that it has kept.
  return handle.lookup && (handle.lookup->IsPending(OpenLookup::kPatience) ||
                           AwaitRefusal(*handle.lookup) != AERROR::SUCCESS);
}

// FILE_NOT_FOUND or ACCESS_DENIED when the server has said that the file is gone or not ours to
// read. Without an answer of the server what is cached stays valid.
AERROR FileOperation::AwaitRefusal(OpenLookup& lookup) {
  const AERROR result = lookup.Await(OpenLookup::kPatience).value_or(AERROR::TIMEDOUT);
  // A rename or delete of our own may have crossed the question.
  if (!OpenLookup::IsRefusal(result) || ChangedSince(lookup.asked())) return AERROR::SUCCESS;
  return IsNotFound(result) ? AERROR::FILE_NOT_FOUND : result;
}
