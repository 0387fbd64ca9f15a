#include "filesystem/uploads/put_leftovers.h"

#include <utility>

#include "common/log.h"
#include "filesystem/uploads/file_upload.h"
#include "filesystem/uploads/transfer.h"

void PutLeftovers::UnmarkUnlinked() {
  const JobQueue::Lock lock = node_.jobs().TakeLock();
  unlinked_ = false;
  delete_owed_ = false;
}

bool PutLeftovers::BeginPut() {
  JobQueue::Lock lock = node_.jobs().TakeLock();
  if (unlinked_) {
    lock.unlock();
    TS_LOG(MESSAGE, kLogFileSystem,
           "UNLINK-SKIP-PUT path=%s -- deleted on the volume, not uploading (#1056)",
           node_.BuildPath('/').c_str());
    return false;
  }
  settled_put_.reset();
  ever_begun_put_ = true;
  return true;
}

UnlinkedPutTarget PutLeftovers::TargetOf(const Transfer& transfer, const _FS_FILE_V2& item,
                                         AERROR result) {
  UnlinkedPutTarget target{.item = item,
                           .name = transfer.item.name,
                           .parent = transfer.parent_id,
                           .result = result,
                           .folder = transfer.folder};
  std::string& id = target.item.id;
  if (id.empty() || node_.server().ids_follow_names ||
      (result != AERROR::SUCCESS && !transfer.server_id.empty())) {
    id = transfer.server_id;
  }
  return target;
}

void PutLeftovers::SettlePut(const Transfer& transfer, const _FS_FILE_V2& item, AERROR result) {
  UnlinkedPutTarget target = TargetOf(transfer, item, result);
  JobQueue::Lock lock = node_.jobs().TakeLock();
  if (transfer.IsNameTaken(result) || (transfer.is_new && transfer.HasLeftNothing(result))) {
    target.item.id.clear();  // No delete of this file may reach another of its name.
    ever_begun_put_ = false;
  }
  if (result == AERROR::SUCCESS) {
    const std::unique_ptr<UnlinkedPutTarget> earlier = std::move(failed_put_leftover_);
    if (earlier && earlier->item.id != target.item.id) {  // That name is to be free.
      earlier->from_rename = true;
      abandoned_puts_.push_back(std::move(*earlier));
    }
  } else if (transfer.snapshot.id.empty() && !target.item.id.empty()) {
    // It may have created an object.
    failed_put_leftover_ = std::make_unique<UnlinkedPutTarget>(target);
    failed_put_leftover_->is_former = transfer.has_sent_former;
  }
  if (!std::exchange(delete_owed_, false)) {
    settled_put_ = std::make_unique<UnlinkedPutTarget>(std::move(target));
    return;
  }
  // This attempt may have sent nothing after one that has left a part.
  const std::unique_ptr<UnlinkedPutTarget> earlier = std::move(failed_put_leftover_);
  if (target.item.id.empty() && earlier) target = *earlier;
  const std::shared_ptr<FileUpload> next = next_;
  lock.unlock();
  target.place = transfer.ticket->entry();
  EndPutOfUnlinked(target, next);
}

void PutLeftovers::EndPutOfUnlinked(const UnlinkedPutTarget& written,
                                    const std::shared_ptr<FileUpload>& next) {
  if (!next || !next->TakeOverPut(written)) node_.QueueDeleteForUnlinkedUpload(written);
}

std::shared_ptr<FileUpload> PutLeftovers::Next() {
  const JobQueue::Lock lock = node_.jobs().TakeLock();
  return next_;
}

std::string PutLeftovers::TakeServerDeleteDebt(std::shared_ptr<FileUpload> next) {
  JobQueue::Lock lock = node_.jobs().TakeLock();
  next_ = next;
  // A matter of moments. Until then nothing would keep a listing from bringing the file back.
  const std::string written = node_.jobs().AwaitUploadPlace(lock);
  if (written.empty()) return written;
  const std::unique_ptr<UnlinkedPutTarget> settled = std::move(settled_put_);
  delete_owed_ = !settled;
  unlinked_ = true;
  if (settled && !settled->item.id.empty()) failed_put_leftover_.reset();
  lock.unlock();

  // What the upload wrote is deleted where it wrote it.
  node_.jobs().DropQueuedJobs({_ASYNCJOB::kMove});
  TS_LOG(MESSAGE, kLogFileSystem, "UNLINK-DELETE-OWED path=%s -- %s (#1056)",
         node_.BuildPath('/').c_str(),
         settled ? "the PUT already ended while its upload is finishing; deleting what it left now"
                 : "the in-flight upload's end deletes what its PUT leaves");
  if (settled) EndPutOfUnlinked(*settled, next);
  if (!settled) {
    node_.LeaveCopy(written);  // Which then still stands there.
    node_.jobs().EndUploadOfDeleted();
  }
  return written;
}

std::unique_ptr<UnlinkedPutTarget> PutLeftovers::TakeFailedPut() {
  const JobQueue::Lock lock = node_.jobs().TakeLock();
  return std::move(failed_put_leftover_);
}

void PutLeftovers::TakeOverFailedPut(std::unique_ptr<UnlinkedPutTarget> leftover) {
  if (!leftover) return;
  const JobQueue::Lock lock = node_.jobs().TakeLock();
  failed_put_leftover_ = std::move(leftover);
  ever_begun_put_ = true;
}

void PutLeftovers::DeleteLeftovers() {
  // Where ids follow names, the file's own delete takes it.
  const std::unique_ptr<UnlinkedPutTarget> leftover = TakeFailedPut();
  if (leftover && !node_.server().ids_follow_names) Delete(*leftover);
  DeleteAbandonedPuts();
}

void PutLeftovers::Delete(const UnlinkedPutTarget& leftover) {
  TS_LOG(MESSAGE, kLogFileSystem,
         "UNLINK-FAILED-PUT-LEFTOVER path=%s key=%s -- deleting what the failed PUT may have left "
         "(#1184)",
         node_.BuildPath('/').c_str(), leftover.item.id.c_str());
  node_.QueueDeleteForUnlinkedUpload(leftover);
}

void PutLeftovers::DeleteFailedPut(bool only_part) {
  const std::unique_ptr<UnlinkedPutTarget> leftover = TakeFailedPut();
  if (!leftover) return;
  const bool may_stay = only_part || leftover->is_former;
  leftover->spared = may_stay ? Spared::kAllButPartsSent : Spared::kAllButSent;
  Delete(*leftover);
}

void PutLeftovers::AbandonFailedPut() {
  const std::unique_ptr<UnlinkedPutTarget> leftover = TakeFailedPut();
  // All of it may have arrived: then that is the safest copy.
  if (!leftover || !node_.unsent().SyncUnsent()) return;
  leftover->spared = Spared::kAllButSent;
  leftover->from_rename = true;
  Delete(*leftover);
}

void PutLeftovers::KeepAbandonedPut(const Transfer& transfer, const _FS_FILE_V2& item) {
  UnlinkedPutTarget target = TargetOf(transfer, item, AERROR::SUCCESS);
  const bool is_path = node_.server().ids_are_paths;
  // The server moves it yet, or it is still the file's own item, whatever becomes of the move.
  const bool stays = is_path ? node_.HasDeferredMove() : target.item.id == node_.SnapshotId();
  if (!stays) {
    target.place = transfer.ticket->entry();
    node_.DeleteOldCopy(target);
  }
  if (!stays || !is_path) return;
  target.from_rename = true;
  JobQueue::Lock lock = node_.jobs().TakeLock();
  abandoned_puts_.push_back(std::move(target));
  lock.unlock();
  if (unlinked_) DeleteAbandonedPuts();  // The unlink may have looked a moment too early.
}

void PutLeftovers::ForgetAbandonedPut(const std::string& id) {
  const JobQueue::Lock lock = node_.jobs().TakeLock();
  std::erase_if(abandoned_puts_, [&](const auto& target) { return target.item.id == id; });
}

void PutLeftovers::DeleteAbandonedPuts() {
  JobQueue::Lock lock = node_.jobs().TakeLock();
  const std::vector<UnlinkedPutTarget> targets = std::exchange(abandoned_puts_, {});
  lock.unlock();
  for (const UnlinkedPutTarget& target : targets) {
    if (target.item.id == node_.SnapshotId()) continue;
    TS_LOG(MESSAGE, kLogFileSystem,
           "RENAMED-UPLOAD-LEFTOVER key=%s -- renamed to %s while uploading; the old name's object "
           "belongs to no node (#1226)",
           target.item.id.c_str(), node_.BuildPath('/').c_str());
    node_.QueueDeleteForUnlinkedUpload(target);
  }
}

AERROR PutLeftovers::EndUploadResultOf(AERROR result) {
  if (result == AERROR::SUCCESS || !unlinked_) return result;
  TS_LOG(MESSAGE, kLogFileSystem,
         "UPLOAD-FORGOTTEN path=%s err=%s -- the file was deleted, the failure is not reported "
         "(#1152)",
         node_.BuildPath('/').c_str(), GetAERRORA(result));
  return AERROR::SUCCESS;
}
