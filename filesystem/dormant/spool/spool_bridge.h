// What one file does about the upload spool.
//
// A closed version is first a close-time record. When a worker picks its upload, that becomes an
// entry; a failure replaces it by one that tells the error. It is removed when the content has
// reached the server or a newer version is spooled, and forgotten when the file is deleted or the
// user cancels. The spool never changes how an upload ends: what it can't take is only logged.
//
// One lock orders the steps of the worker, the unmount and the file's users. It is held during
// work on the local disk, and is taken before every lock of the node.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "filesystem/uploads/upload_observer.h"

namespace tsspool {
struct Entry;
struct Replay;
}  // namespace tsspool

// Made only while the spool is configured.
class SpoolBridge final : public UploadObserver {
 public:
  explicit SpoolBridge(FileUpload& node) : node_(node) {}

  void OnQueue() override;  // spool_bridge_ahead.cpp
  bool OnPick(unsigned long long job_seq) override;
  void OnEnd(unsigned long long job_seq, AERROR result) override;
  void OnUploadedNow() override;
  void OnIdle() override;
  void OnAbort() override;
  void OnDelete() override;
  void OnRename(const std::string& old_path) override;
  void OnReplace(FileUpload& replaced) override;

  // The user has cancelled the upload of a path, which may be of an earlier mount. Whether there
  // was anything.
  static bool ForgetCancelledPath(const std::string& path);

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
  bool IsUnwanted() const;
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
  void SettleSpooledAhead(bool failure_wrote);
  void SettleFailedReplay(const tsspool::Replay& replay, bool cancelled, const std::string& by);
  void RemoveEntry(std::string& uuid, const char* event, const char* why);

  FileUpload& node_;
  std::mutex lock_;
  std::unique_ptr<AheadRecord> ahead_;
  std::optional<ServerBase> inherited_base_;
  std::string picked_uuid_;                // The entry that was spooled for the running upload.
  std::string swept_uuid_;                 // The entry that the unmount has spooled.
  unsigned long long failed_version_ = 0;  // The content that the last failure's entry has.
  unsigned long long queued_seq_ = 0;      // Counts like a job that has yet to end; 0 for none.
  unsigned long long settled_seq_ = 0;     // The last job that has ended.
};
