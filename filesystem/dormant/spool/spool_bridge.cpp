#include "filesystem/dormant/spool/spool_bridge.h"

#include <utility>

#include "common/log.h"
#include "common/path.h"
#include "filesystem/dormant/spool/config.h"
#include "filesystem/dormant/spool/folder.h"
#include "filesystem/dormant/spool/identity.h"
#include "filesystem/dormant/spool/removal.h"
#include "filesystem/dormant/spool/rename.h"
#include "filesystem/dormant/spool/replays.h"
#include "filesystem/dormant/spool/supersede.h"
#include "filesystem/dormant/spool/write.h"
#include "filesystem/uploads/file_upload.h"

using tsspool::ConfiguredDir;
using tsspool::LevelOf;

namespace {

void LogReplayKept(const std::string& path, const tsspool::Replay& replay, const char* why) {
  TS_LOG(MESSAGE, kLogFileSystem, "SPOOL-REPLAY-KEPT path=%s uuid=%s -- %s", path.c_str(),
         replay.uuid.c_str(), why);
}

}  // namespace

std::string SpoolBridge::RemotePath() const { return "/" + node_.BuildPath('/'); }

bool SpoolBridge::IsGone() const {
  return node_.IsUnlinked() || node_.GetState() == FILE_STATE::DELETE_PENDING;
}

// Deleted, or given up by the user.
bool SpoolBridge::IsUnwanted() const { return IsGone() || !node_.IsModified(); }

SpoolBridge::ServerBase SpoolBridge::CurrentServerBase() const {
  if (inherited_base_) return *inherited_base_;
  const _FS_FILE_EXT data = node_.SnapshotData();
  if (data.id.empty()) return {};
  return {true, data.server_size,
          FileBase::RFC3339ToStatTime(node_.server().ToLocalTime(data.server_mtime),
                                      node_.StatTimesAreLocal())};
}

void SpoolBridge::FillSpoolBase(tsspool::Entry& entry, const ServerBase& base) {
  entry.base_known = true;
  entry.base_exists = base.exists;
  entry.base_size = base.size;
  entry.base_mtime = base.mtime;
}

tsspool::Entry SpoolBridge::SpoolEntryOf(unsigned long long job_seq, Writer writer) const {
  const std::string path = RemotePath();
  tsspool::Entry entry{.remote_path = path,
                       .name = get_file_name(path),
                       .volume_key = tsspool::ConfiguredVolumeKey(),
                       .size = node_.Size(),
                       .content_at_ms = tsspool::NowMs(),
                       .session = tsspool::SessionId()};
  FillSpoolBase(entry, CurrentServerBase());
  if (tsspool::Replay replay; tsspool::PeekReplay(entry.remote_path, &replay, job_seq)) {
    if (replay.content_at_ms > 0) entry.content_at_ms = replay.content_at_ms;
    entry.replay_of = replay.uuid;
    entry.resume_attempts = replay.attempts + (writer == Writer::kWorker);
  } else {
    entry.seq = tsspool::NextSeq();
  }
  return entry;
}

// For an entry that has just come to the top level, where a rename may have looked too early.
void SpoolBridge::FinishEntry(const std::string& uuid, tsspool::Entry entry) {
  if (const std::string now = RemotePath(); now != entry.remote_path) {
    if (tsspool::RetargetEntry(ConfiguredDir(), uuid, now)) entry.remote_path = now;
  }
  tsspool::RemoveSuperseded(ConfiguredDir(), entry, uuid, uuid.c_str());
}

// Clears `uuid`.
void SpoolBridge::RemoveEntry(std::string& uuid, const char* event, const char* why) {
  if (uuid.empty()) return;
  const bool removed = tsspool::RemoveAnywhere(ConfiguredDir(), uuid);
  TS_LOG_AT(LevelOf(removed), kLogFileSystem, "%s path=%s uuid=%s removed=%d -- %s", event,
            RemotePath().c_str(), uuid.c_str(), removed, why);
  uuid.clear();
}

// The new entry's uuid, or the empty text.
std::string SpoolBridge::SpoolFailedUpload(unsigned long long job_seq, Writer writer,
                                           AERROR error) {
  const unsigned long long version = node_.unsent().ContentVersion();
  tsspool::Entry entry = SpoolEntryOf(job_seq, writer);
  if (error != AERROR::SUCCESS) entry.last_error = GetAERRORA(error);
  entry.last_error_code = error;
  const char* const path = entry.remote_path.c_str();
  if (!node_.IsCacheOpened()) {
    TS_LOG(ERROR, kLogFileSystem,
           "SPOOL-NO-CACHE path=%s size=%lld -- cache object already closed, NOT preserved", path,
           entry.size);
    tsspool::NoteRefusal();
    return {};
  }

  const std::string dir = ConfiguredDir();
  const long long cap = tsspool::ConfiguredCapBytes();
  const bool gone = IsGone();
  const bool wanted = !IsUnwanted();
  const long long need = wanted ? entry.size - tsspool::SupersededBytes(dir, entry) : 0;
  if (wanted ? !tsspool::ReserveRoom(dir, need, cap)
             : !gone && !tsspool::HasRoom(dir, entry.size, cap)) {
    TS_LOG(ERROR, kLogFileSystem, "SPOOL-FULL path=%s size=%lld -- NOT preserved%s", path,
           entry.size, wanted ? "" : " (cancelled by the user, #1096)");
    tsspool::NoteRefusal();
    return {};
  }

  const auto save = [&](const std::string& partial) {
    _FS_FILE_V2 item;
    item.size = entry.size;
    const AERROR saved = node_.SaveCacheToFile(nullptr, &item, partial);
    // A job that is only queued keeps no writer out.
    return version == node_.unsent().ContentVersion() ? saved : AERROR::SAVE_FAILED;
  };
  std::string uuid;
  const AERROR result =
      tsspool::Write(wanted ? dir : tsspool::ForgottenDir(dir), entry, save, &uuid, need);
  const char* const forgotten = gone ? "forgotten (deleted on the volume, #1018)"
                                     : "forgotten (cancelled by the user, #1096)";
  TS_LOG_AT(LevelOf(result == AERROR::SUCCESS), kLogFileSystem,
            "SPOOL-WRITE path=%s size=%lld result=%s from=%s error=%s to=%s", path, entry.size,
            GetAERRORA(result), writer == Writer::kSweep ? "sweep" : "worker",
            entry.last_error.empty() ? "-" : entry.last_error.c_str(), wanted ? "top" : forgotten);
  if (result != AERROR::SUCCESS) {
    tsspool::NoteRefusal();
  } else if (wanted) {
    FinishEntry(uuid, entry);
  }
  return uuid;
}

bool SpoolBridge::OnPick(unsigned long long job_seq) {
  std::lock_guard lock(lock_);
  if (SkipCancelledReplay(job_seq)) return false;
  if (swept_uuid_.empty()) SpoolAhead(job_seq);
  return true;
}

bool SpoolBridge::SkipCancelledReplay(unsigned long long job_seq) {
  tsspool::Replay replay;
  if (!tsspool::PeekReplay(RemotePath(), &replay, job_seq) || !replay.cancelled) return false;
  TS_LOG(MESSAGE, kLogFileSystem,
         "SPOOL-REPLAY-SKIP path=%s uuid=%s -- the user cancelled this replay before its upload "
         "started; not uploading (#1063 I4)",
         RemotePath().c_str(), replay.uuid.c_str());
  node_.SetUnmodified();
  // Or the drive would go on showing what the server never got.
  if (node_.HasServerId()) node_.DeferDiscard();
  DropAhead("the user cancelled this replay");
  return true;
}

void SpoolBridge::OnEnd(unsigned long long job_seq, AERROR result) {
  std::lock_guard lock(lock_);
  settled_seq_ = job_seq;
  if (queued_seq_ < job_seq) queued_seq_ = 0;
  if (result != AERROR::SUCCESS) {
    SettleFailed(job_seq, result);
  } else if (IsGone() || !node_.IsModified()) {
    SettleUploaded(job_seq);
  }
  // Else it has landed under a name that the file has left. The entry stands for the upload that
  // follows, which supersedes it.
  picked_uuid_.clear();
}

void SpoolBridge::OnUploadedNow() {
  std::lock_guard lock(lock_);
  if (node_.IsModified()) return;
  DropAhead("uploaded synchronously (newer content)");
  SettleUploaded(tsspool::kAnyJob);
}

// The job still holds the writers off, so all that this mount has spooled of the file is older.
void SpoolBridge::SettleUploaded(unsigned long long job_seq) {
  inherited_base_.reset();
  RemoveEntry(swept_uuid_, "SPOOL-DROP", "uploaded after the unmount sweep spooled it (#1010)");
  RemoveEntry(picked_uuid_, "SPOOL-AHEAD-DROP", "uploaded (tessara3#1275)");
  DropAhead("uploaded");
  if (IsGone()) return;  // The path may be another file's by now.

  const tsspool::Entry uploaded = SpoolEntryOf(job_seq, Writer::kWorker);
  tsspool::Replay replay;
  if (!tsspool::TakeReplay(uploaded.remote_path, &replay, job_seq)) {
    tsspool::RemoveSuperseded(ConfiguredDir(), uploaded, "", "upload");
  } else if (replay.cancelled) {
    LogReplayKept(uploaded.remote_path, replay,
                  "uploaded, but the user cancelled this replay; the original stays under "
                  "forgotten/ (#1063 I4)");
  } else {
    RemoveEntry(replay.uuid, "SPOOL-RESUMED",
                "the replay of this entry reached the server (#1063, #1095)");
  }
}

void SpoolBridge::SettleFailed(unsigned long long job_seq, AERROR result) {
  const unsigned long long version = node_.unsent().ContentVersion();
  std::string written;
  if (swept_uuid_.empty()) {
    written = SpoolFailedUpload(job_seq, Writer::kWorker, result);
  } else {
    TS_LOG(MESSAGE, kLogFileSystem,
           "SPOOL-SKIP path=%s -- already spooled by the unmount sweep (#1010)",
           RemotePath().c_str());
  }
  if (!written.empty()) failed_version_ = version;
  SettleSpooledAhead(!written.empty() || !swept_uuid_.empty());
  if (tsspool::Replay replay; !IsGone() && tsspool::TakeReplay(RemotePath(), &replay, job_seq)) {
    SettleFailedReplay(replay, replay.cancelled || IsUnwanted(), written);
  }
}

// What was spooled before the upload goes only when the failure's own entry stands.
void SpoolBridge::SettleSpooledAhead(bool failure_wrote) {
  if (failure_wrote) {
    RemoveEntry(picked_uuid_, "SPOOL-AHEAD-DROP",
                "the failure's own entry keeps these bytes (tessara3#1275)");
    DropAhead("the failure's own entry keeps these bytes");
    return;
  }
  const std::string path = node_.BuildPath('/');
  if (IsUnwanted()) {
    DropAhead("deleted or cancelled, upload failed");
    const std::string dir = ConfiguredDir();
    if (tsspool::StatSize(tsspool::EntryFiles(dir, picked_uuid_).sidecar) < 0) return;
    const bool moved = tsspool::ForgetEntry(dir, picked_uuid_);
    TS_LOG_AT(moved ? LOGLEVEL::MESSAGE : LOGLEVEL::WARNING, kLogFileSystem,
              "SPOOL-AHEAD-FORGET path=%s uuid=%s moved=%d -- deleted or cancelled, no other entry "
              "(tessara3#1275)",
              path.c_str(), picked_uuid_.c_str(), moved);
  } else if (!picked_uuid_.empty() || ahead_) {
    TS_LOG(WARNING, kLogFileSystem,
           "SPOOL-AHEAD-KEEP path=%s uuid=%s -- the failure wrote no entry; %s", path.c_str(),
           (ahead_ ? ahead_->uuid : picked_uuid_).c_str(),
           ahead_ ? "the close-time record is the only copy (tessara3#1341)"
                  : "this one is the only copy (tessara3#1275)");
  }
}

void SpoolBridge::SettleFailedReplay(const tsspool::Replay& replay, bool cancelled,
                                     const std::string& by) {
  const std::string path = RemotePath();
  if (cancelled) {
    LogReplayKept(path, replay,
                  "the user cancelled this replay; the original stays under forgotten/ (#1063 I4)");
  } else if (!swept_uuid_.empty()) {
    LogReplayKept(path, replay,
                  "the unmount sweep re-spooled this replay; the next mount drops the original "
                  "(replay_of) (#1063)");
  } else if (by.empty()) {
    LogReplayKept(path, replay,
                  "the failed replay was not re-spooled at the top level; the original may be the "
                  "only copy (#1063, #1019)");
  } else {
    const bool removed = tsspool::RemoveAnywhere(ConfiguredDir(), replay.uuid);
    TS_LOG_AT(LevelOf(removed), kLogFileSystem,
              "SPOOL-REPLAY-RESPOOLED path=%s uuid=%s by=%s removed=%d -- the replay failed and "
              "its bytes were re-spooled; the original is no longer needed (#1063)",
              path.c_str(), replay.uuid.c_str(), by.c_str(), removed);
  }
}

// All upload jobs of a node carry the same content, so one entry serves them.
void SpoolBridge::OnAbort() {
  std::lock_guard lock(lock_);
  const unsigned long long job_seq = node_.jobs().NewestUploadJobSeq();
  if (job_seq <= settled_seq_ || !swept_uuid_.empty()) return;

  const bool unwanted = IsUnwanted();
  if (!unwanted && picked_uuid_.empty() && CommitAhead() == AERROR::SUCCESS) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "SPOOL-WRITE path=%s size=%lld result=SUCCESS from=sweep uuid=%s -- the close-time "
           "record committed (tessara3#1341)",
           node_.BuildPath('/').c_str(), node_.Size(), picked_uuid_.c_str());
  }
  swept_uuid_ = unwanted || picked_uuid_.empty()
                    ? SpoolFailedUpload(job_seq, Writer::kSweep, AERROR::SUCCESS)
                    : std::exchange(picked_uuid_, {});
  if (unwanted) {
    DropAhead("deleted or cancelled (unmount sweep)");
  } else if (!swept_uuid_.empty()) {
    DropAhead("the unmount sweep copied these bytes");
  }
}

void SpoolBridge::OnRename(const std::string& old_path) {
  std::lock_guard lock(lock_);
  RetargetAhead();
  tsspool::RenameRemotePath(ConfiguredDir(), "/" + old_path, RemotePath());
}

void SpoolBridge::OnReplace(FileUpload& replaced) {
  auto& other = static_cast<SpoolBridge&>(replaced.observer());
  std::scoped_lock lock(lock_, other.lock_);
  inherited_base_ = other.CurrentServerBase();
}

void SpoolBridge::OnDelete() {
  std::lock_guard lock(lock_);
  DropAhead("deleted on the volume");
  tsspool::ForgetRemotePath(ConfiguredDir(), RemotePath(),
                            "deleted on the volume, moved to forgotten/ (#1018)");
}

bool SpoolBridge::ForgetCancelledPath(const std::string& path) {
  if (!tsspool::IsConfigured()) return false;
  const int moved = tsspool::CancelRemotePath(ConfiguredDir(), "/" + path,
                                              "cancelled by the user, moved to forgotten/ (#1096)");
  if (moved == 0) return false;
  TS_LOG(MESSAGE, kLogFileSystem,
         "SPOOL-FORGET-CANCEL path=/%s moved=%d -- the user cancelled this upload; the next mount "
         "will not resume it (#1096)",
         path.c_str(), moved);
  return true;
}

// Replays that no job is going to settle.
void SpoolBridge::OnIdle() {
  std::lock_guard lock(lock_);
  if (!node_.IsModified()) {
    inherited_base_.reset();
    DropAhead("nothing is left to send");
  }
  if (node_.OutstandingUploadKind() != kNoUpload || node_.ExistWriteHandle()) return;
  const unsigned long long discarded = std::exchange(queued_seq_, 0);
  tsspool::Replay replay;
  if (discarded != 0 ? !tsspool::TakeReplay(RemotePath(), &replay, discarded)
                     : !tsspool::TakeCancelledReplay(RemotePath(), &replay)) {
    return;
  }
  TS_LOG(MESSAGE, kLogFileSystem,
         "SPOOL-REPLAY-DROPPED path=%s uuid=%s cancelled=%d -- %s; no upload job will settle it "
         "(#1063)",
         RemotePath().c_str(), replay.uuid.c_str(), replay.cancelled,
         discarded != 0 ? "its job was discarded" : "its release made none");
}
