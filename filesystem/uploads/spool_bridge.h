// What one file does about the upload spool. Without a spool every call returns at once.
//
// A closed version is first a close-time record. When a worker picks its upload, that becomes an
// entry; a failure replaces it by one that tells the error. It is removed when the content has
// reached the server or a newer version is spooled, and forgotten when the file is deleted or the
// user cancels. The spool never changes how an upload ends: what it can't take is only logged.
//
// One lock orders the steps of the worker, the unmount and the file's users. It is held during
// work on the local disk, and is taken before every lock of the node but the one for changes.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "common/aerror.h"

class FileUpload;

namespace tsspool {
struct Entry;
struct Replay;
}  // namespace tsspool

class SpoolBridge {
 public:
  explicit SpoolBridge(FileUpload& node) : node_(node) {}

  // ---- Close-time records (spool_ahead.cpp) ----

  enum class AheadMode { kClose, kRetry };
  // Before an upload is queued. Whichever job is picked next inherits the record. `changes` keeps
  // writers out, since a copy that is no clone takes its time.
  void BeginAheadForJob(AheadMode mode, std::mutex& changes);
  void DropAheadRecord(const char* reason);
  // The file, or a folder above it, has another path now.
  void RetargetAheadRecord();

  // ---- Uploads (spool_bridge.cpp) ----

  struct Pick {
    unsigned long long job_seq = 0;
    bool cancelled_replay = false;  // Nothing may be sent.
  };
  // Around all attempts of a queued upload, on its worker.
  Pick SpoolAtPick(unsigned long long job_seq);
  void SettleUpload(const Pick& pick, AERROR result);
  // An upload without a job has landed.
  void SettleUploadedNow();
  // At the unmount, before the jobs are aborted.
  void SpoolOutstandingUploads();

  // ---- What users do to the file (spool_bridge.cpp) ----

  // The node, which may be a folder, has left `old_path`. Call it under the UploadHold.
  void FollowRename(const std::string& old_path);
  // The next upload overwrites the server's copy of that file.
  void InheritReplacedServerBase(SpoolBridge& replaced);
  void ForgetDeleted();

  // Before the jobs are cancelled, and after.
  void MarkUploadsCancelledByUser();
  void ForgetCancelledUploadSpool();
  // The same for a path whose file is not open in this mount. Whether there was anything.
  static bool ForgetCancelledPath(const std::string& path);

  // Replays that no job is going to settle.
  void DropReplayOfDiscardedJob(unsigned long long job_seq, const char* reason);
  void DropCancelledReplayOnPlainClose();

 private:
  // The server's copy that the next upload replaces.
  struct ServerBase {
    bool exists = false;
    long long size = 0;
    long long mtime = 0;

    bool operator==(const ServerBase&) const = default;
  };
  struct AheadRecord {
    std::string uuid;
    unsigned long long content_version = 0;
    std::string remote_path;
    ServerBase base;
  };
  enum class Writer { kWorker, kSweep };

  // All that follows expects the lock.
  std::string RemotePath() const;
  bool IsGone() const;
  bool IsUnwanted(unsigned long long job_seq) const;
  ServerBase CurrentServerBase() const;
  static void FillSpoolBase(tsspool::Entry& entry, const ServerBase& base);
  tsspool::Entry SpoolEntryOf(unsigned long long job_seq, Writer writer) const;

  void DropAhead(const std::string& reason);
  void RetargetAhead();
  AERROR CommitAhead();
  void SpoolAhead(unsigned long long job_seq);
  bool SpoolBeforeUpload(unsigned long long job_seq);

  bool SkipCancelledReplay(unsigned long long job_seq);
  std::string SpoolFailedUpload(unsigned long long job_seq, Writer writer, AERROR error);
  void FinishEntry(const std::string& uuid, tsspool::Entry entry);
  void SettleUploaded(unsigned long long job_seq);
  void SettleFailed(unsigned long long job_seq, AERROR result);
  void SettleSpooledAhead(bool failure_wrote, bool unwanted);
  void SettleFailedReplay(const tsspool::Replay& replay, bool cancelled, const std::string& by);
  void RemoveEntry(std::string& uuid, const char* event, const char* why);

  FileUpload& node_;
  std::mutex lock_;
  std::unique_ptr<AheadRecord> ahead_;
  std::optional<ServerBase> inherited_base_;
  std::string picked_uuid_;               // The entry that was spooled for the running upload.
  std::string swept_uuid_;                // The entry that the unmount has spooled.
  unsigned long long settled_seq_ = 0;    // The last job that has been through SettleUpload.
  unsigned long long cancelled_seq_ = 0;  // The user has cancelled the jobs up to this one.
};
