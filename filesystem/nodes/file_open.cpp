// Opening a file, and the look at the server that goes with it.
#include "common/log.h"
#include "filesystem/engine/interruptible_wait.h"
#include "filesystem/nodes/file_operation.h"
#include "filesystem/nodes/open_lookup.h"
#include "filesystem/serverops/path_op_chain.h"

namespace {

// After this long without an answer, a reader gets what is cached.
constexpr std::chrono::seconds kReaderPatience{3};
// From this size on, one more request counts for little beside the download.
constexpr long long kLargeDownload = 1 << 20;

}  // namespace

AERROR FileOperation::Open(char mode, const std::string& process,
                           std::shared_ptr<_FS_HANDLE_EXT>& handle) {
  if ((mode != kCacheRead && mode != kCacheWrite) || !GetProtocol()) return AERROR::OPEN_FAILED;
  const bool writing = mode == kCacheWrite;
  if (writing) {
    if (const AERROR result = RefreshForWriting(); result != AERROR::SUCCESS) return result;
  } else {
    std::shared_ptr<OpenLookup> lookup = IsLookupDue(false) ? StartLookup() : nullptr;
    std::lock_guard lock(open_lock_);
    open_lookup_.swap(lookup);
  }
  if (IsDiscardDeferred()) ReinitializeCache(false);

  // Counted first: whoever drops the node from the tree sees the writer, or is seen here.
  if (writing) ++program_writers_;
  if (writing && GetState() == FILE_STATE::DELETE_PENDING && !IsUnlinked()) {
    --program_writers_;
    return AERROR::FILE_NOT_FOUND;
  }
  ++program_handles_;
  handle = writing ? OpenHandleWrite(GetSelf(), process) : OpenHandleRead(GetSelf(), process);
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

// A path leads to the newest version, of which a download would get as much as the listing says. A
// small file is spared the question unless its folder is overdue.
bool FileOperation::IsListingTooOldForDownload() {
  if (!HasConnectorFeature(kFeaturePathIds | kFeatureStoredPathIds) ||
      HasConnectorFeature(kFeatureReportsChanges) || IsContentCached()) {
    return false;
  }
  return Size() >= kLargeDownload ||
         platform::Now() - LastUpdateTime() > std::chrono::milliseconds(GetConfig().fetchasync);
}

bool FileOperation::IsLookupDue(bool for_writing) {
  if (IsFolder() || GetState() == FILE_STATE::DELETE_PENDING) return false;
  if (GetState() == FILE_STATE::NEW && !for_writing && !IsListingTooOldForDownload()) return false;
  // While local work is under way the answer would not be taken, or the server can't give it yet.
  return platform::Now() - LastUpdateTime() >
             std::chrono::milliseconds(GetConfig().fileinfo_interval) &&
         HasServerId() && !IsOfflineOnly() && CanUpdateData() && !IsMovePending() &&
         !PathOpChain::Instance().IsPendingMove(GetMountPoint(), BuildServerId());
}

std::shared_ptr<OpenLookup> FileOperation::StartLookup() { return OpenLookup::Start(GetSelf()); }

// A writer waits for the answer: a change to a stale version would be mixed with the new one.
AERROR FileOperation::RefreshForWriting() {
  AwaitOpenLookup();  // Once we count as a writer, a reader's answer would be dropped.
  if (!IsLookupDue(true)) return AERROR::SUCCESS;
  const bool fresh = GetState() == FILE_STATE::NEW;
  const std::shared_ptr<OpenLookup> lookup = StartLookup();
  const std::optional<AERROR> result = lookup->Await(kNoTimeLimit);
  if (!result) return AERROR::CANCEL;
  if (*result == AERROR::SUCCESS || ChangedSince(lookup->asked())) return AERROR::SUCCESS;
  if (!fresh) return AERROR::OPEN_FAILED;
  TS_LOG(WARNING, kLogFileSystem,
         "Open: write-open refresh failed, opening with the cached metadata - %s: %s",
         SnapshotFilename().c_str(), GetAERRORA(*result));
  return AERROR::SUCCESS;
}

void FileOperation::AwaitOpenLookup() { static_cast<void>(AwaitLookupVerdict()); }

bool FileOperation::IsOpenLookupPending() {
  std::unique_lock lock(open_lock_);
  const std::shared_ptr<OpenLookup> lookup = open_lookup_;
  lock.unlock();
  // A refusal must reach the reader too, so the kernel may not serve the pages that it has kept.
  return lookup && (lookup->IsPending(kReaderPatience) || AwaitLookupVerdict() != AERROR::SUCCESS);
}

// FILE_READ_FAILED when the server has said that the file is gone or not ours to read. Without an
// answer of the server what is cached stays valid.
AERROR FileOperation::AwaitLookupVerdict() {
  std::unique_lock lock(open_lock_);
  const std::shared_ptr<OpenLookup> lookup = open_lookup_;
  lock.unlock();
  if (!lookup) return AERROR::SUCCESS;
  const AERROR result = lookup->Await(kReaderPatience).value_or(AERROR::TIMEDOUT);
  const bool refused = OpenLookup::IsRefusal(result);
  // A rename or delete of our own may have crossed the question.
  return refused && !ChangedSince(lookup->asked()) ? AERROR::FILE_READ_FAILED : AERROR::SUCCESS;
}
