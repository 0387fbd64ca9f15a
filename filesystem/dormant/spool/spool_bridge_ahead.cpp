// A file's content in the spool before its upload has been tried: from the close to the pick.
#include "common/log.h"
#include "filesystem/dormant/spool/ahead.h"
#include "filesystem/dormant/spool/config.h"
#include "filesystem/dormant/spool/folder.h"
#include "filesystem/dormant/spool/identity.h"
#include "filesystem/dormant/spool/replays.h"
#include "filesystem/dormant/spool/spool_bridge.h"
#include "filesystem/dormant/spool/supersede.h"
#include "filesystem/dormant/spool/write.h"
#include "filesystem/uploads/file_upload.h"

using tsspool::ConfiguredDir;

// Whichever job is picked next inherits the record.
void SpoolBridge::OnQueue() {
  std::lock_guard lock(lock_);
  if (node_.IsOfflineOnly() || IsGone()) return;
  queued_seq_ = tsspool::NextSeq();
  const unsigned long long version = node_.unsent().ContentVersion();
  if (ahead_ && ahead_->content_version == version) return RetargetAhead();
  if (!picked_uuid_.empty() || failed_version_ == version) return;  // An entry has these bytes.
  const tsspool::Entry entry = SpoolEntryOf(tsspool::kAnyJob, Writer::kWorker);
  if (!entry.replay_of.empty()) return;  // Its bytes are in the spool already.

  const std::string path = node_.BuildPath('/');
  AheadRecord record{.content_version = version,
                     .remote_path = entry.remote_path,
                     .base = {entry.base_exists, entry.base_size, entry.base_mtime}};
  bool has_payload = false;
  const AERROR result =
      tsspool::BeginAhead(ConfiguredDir(), entry, node_.CompleteCacheFile(),
                          tsspool::ConfiguredAheadLimit(), &record.uuid, &has_payload);
  if (result != AERROR::SUCCESS) {
    TS_LOG(ERROR, kLogFileSystem,
           "SPOOL-AHEAD-BEGIN path=%s size=%lld result=%s -- no close-time record; a crash before "
           "the pick loses this close (tessara3#1341)",
           path.c_str(), entry.size, GetAERRORA(result));
    return;
  }
  // A copy that is no clone takes its time, and only a writer's hold or its new version shows it.
  if (node_.jobs().IsHeldBack() || version != node_.unsent().ContentVersion()) {
    tsspool::DropAhead(ConfiguredDir(), record.uuid);
    return;
  }
  DropAhead("replaced by the newer close " + record.uuid);
  ahead_ = std::make_unique<AheadRecord>(std::move(record));
  TS_LOG(MESSAGE, kLogFileSystem,
         "SPOOL-AHEAD-BEGIN path=%s size=%lld uuid=%s payload=%d (tessara3#1341)", path.c_str(),
         entry.size, ahead_->uuid.c_str(), has_payload);
}

void SpoolBridge::DropAhead(const std::string& reason) {
  const std::unique_ptr<AheadRecord> record = std::move(ahead_);
  if (!record) return;
  const bool removed = tsspool::DropAhead(ConfiguredDir(), record->uuid);
  TS_LOG_AT(tsspool::LevelOf(removed), kLogFileSystem,
            "SPOOL-AHEAD-RECORD-DROP path=%s uuid=%s removed=%d -- %s (tessara3#1341)",
            node_.BuildPath('/').c_str(), record->uuid.c_str(), removed, reason.c_str());
}

void SpoolBridge::RetargetAhead() {
  if (!ahead_) return;
  const std::string path = RemotePath();
  const ServerBase base = CurrentServerBase();
  if (path == ahead_->remote_path && base == ahead_->base) return;
  tsspool::Entry scratch;
  FillSpoolBase(scratch, base);
  const bool moved = tsspool::RetargetAhead(ConfiguredDir(), ahead_->uuid, path, scratch);
  TS_LOG(MESSAGE, kLogFileSystem,
         "SPOOL-AHEAD-RETARGET uuid=%s from=%s to=%s base_exists=%d moved=%d (tessara3#1341)",
         ahead_->uuid.c_str(), ahead_->remote_path.c_str(), path.c_str(), base.exists, moved);
  if (!moved) return;
  ahead_->remote_path = path;
  ahead_->base = base;
}

// Makes the record the entry of the running upload, unless the file has been written since. The
// results are those of tsspool::CommitAhead.
AERROR SpoolBridge::CommitAhead() {
  if (!ahead_ || ahead_->content_version != node_.unsent().ContentVersion()) return AERROR::FAILED;
  RetargetAhead();
  const AERROR result =
      tsspool::CommitAhead(ConfiguredDir(), ahead_->uuid, tsspool::ConfiguredCapBytes());
  if (result != AERROR::SUCCESS) return result;
  picked_uuid_ = ahead_->uuid;
  FinishEntry(picked_uuid_, {.remote_path = ahead_->remote_path});
  ahead_.reset();
  return result;
}

void SpoolBridge::SpoolAhead(unsigned long long job_seq) {
  if (IsUnwanted()) return DropAhead("deleted or cancelled before its pick");
  const AERROR committed = CommitAhead();
  if (committed == AERROR::SUCCESS) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "SPOOL-AHEAD path=%s size=%lld result=SUCCESS uuid=%s from=close (tessara3#1341)",
           node_.BuildPath('/').c_str(), node_.Size(), picked_uuid_.c_str());
  } else if (committed == AERROR::RETRY) {
    TS_LOG(WARNING, kLogFileSystem,
           "SPOOL-AHEAD-FULL path=%s size=%lld uuid=%s -- over the spool cap; the close-time "
           "record stays in ahead/ for this boot (tessara3#1341)",
           node_.BuildPath('/').c_str(), node_.Size(), ahead_->uuid.c_str());
  } else if (SpoolBeforeUpload(job_seq)) {
    DropAhead("the pick kept these bytes the old way (SpoolBeforeUpload)");
  }
}

// No write gets past a picked job, so the copy is of one version.
bool SpoolBridge::SpoolBeforeUpload(unsigned long long job_seq) {
  const tsspool::Entry entry = SpoolEntryOf(job_seq, Writer::kWorker);
  if (!entry.replay_of.empty()) return false;
  const char* const path = entry.remote_path.c_str();
  const std::string source = node_.CompleteCacheFile();
  if (source.empty()) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "SPOOL-AHEAD-SKIP path=%s size=%lld -- the cache does not hold the whole file "
           "(tessara3#1275)",
           path, entry.size);
    return false;
  }
  const std::string dir = ConfiguredDir();
  const long long need = entry.size - tsspool::SupersededBytes(dir, entry);
  if (!tsspool::ReserveRoom(dir, need, tsspool::ConfiguredCapBytes())) {
    TS_LOG(WARNING, kLogFileSystem,
           "SPOOL-AHEAD-FULL path=%s size=%lld -- not kept ahead; a crash during this upload loses "
           "it (tessara3#1275)",
           path, entry.size);
    return false;
  }
  const auto clone = [&](const std::string& partial) {
    return tsspool::CloneFitted(source, partial, entry.size) ? AERROR::SUCCESS : AERROR::FAILED;
  };
  const AERROR result = tsspool::Write(dir, entry, clone, &picked_uuid_, need);
  const bool written = result == AERROR::SUCCESS;
  TS_LOG_AT(written ? LOGLEVEL::MESSAGE : LOGLEVEL::WARNING, kLogFileSystem,
            "SPOOL-AHEAD path=%s size=%lld result=%s uuid=%s (tessara3#1275)", path, entry.size,
            GetAERRORA(result), picked_uuid_.c_str());
  if (written) FinishEntry(picked_uuid_, entry);
  return written;
}
