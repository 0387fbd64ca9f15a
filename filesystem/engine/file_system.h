// One mounted drive: its connectors with their trees, and all that belongs to the drive as a whole.
//
// The operations are spread over the file_system*.cpp files by theme. Each table has a lock of its
// own, and none of them is held while a node or a connector is called.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "common/protocol.h"
#include "filesystem/base/file_system_impl.h"
#include "filesystem/base/folder_request.h"
#include "filesystem/base/settings.h"
#include "filesystem/engine/handle_table.h"
#include "filesystem/engine/lock_table.h"
#include "filesystem/engine/negative_cache.h"
#include "filesystem/engine/node_queue.h"
#include "filesystem/engine/quota_monitor.h"
#include "filesystem/engine/rename_over_table.h"
#include "filesystem/uploads/unsent_rescue.h"

class File;
class ShownItem;

// Its life: StartWorkers, SetNotifier, AddProtocol, requests, Finalize, the task queues stop,
// Destroy. After that it still answers, as an empty drive.
class FileSystem final : public IFileSystemImpl, public IFSConfig, public IFileChanges {
 public:
  FileSystem(std::string volume_name, std::string mount_path, FS_FEATURE features,
             int default_upload_retry_count);
  ~FileSystem();

  // False without a running meta queue.
  [[nodiscard]] bool StartWorkers() { return node_queue_.Start(config_.worker_count()); }

  // The drive as a whole.
  AERROR SetFSName(const char* name) override;
  AERROR SetVolName(const char* name) override;
  std::string GetMountPoint() override { return mount_point_; }
  std::string GetVolumeLabel() override;
  AERROR SetFSFilter(std::shared_ptr<IFSFilter> filter) override;
  std::shared_ptr<IFSFilter> GetFSFilter() override;
  AERROR SetFeature(FS_FEATURE bits) override;
  AERROR RemoveFeature(FS_FEATURE bits) override;
  FS_FEATURE GetFeature() override { return features_; }
  AERROR SetFSEvent(std::shared_ptr<IFSEvent> sink) override;
  std::shared_ptr<IFSEvent> GetFSEvent() override;
  AERROR SetConfiguration(const char* json) override;
  _FS_SETTINGS GetConfig() override { return config_.Get(); }
  void SetNotifier(INotifier* notifier) { notifier_ = notifier; }  // Not owned.
  INotifier* GetNotifier() override { return notifier_; }
  int GetProtocolCount() override;
  AERROR GetProtocol(int index, std::shared_ptr<IProtocol_V2>& out) override;
  AERROR AddProtocol(std::shared_ptr<IProtocol_V2> connector, const char* root_id) override;
  void ListAhead() override;
  AERROR UpdateProtocolInfo(const char* name, const char* json) override;

  // From a path to its node. SUCCESS comes with a node. FILE_NOT_FOUND: the name is missing;
  // PATH_NOT_FOUND: a folder on the way; any other code is a listing's and says nothing about it.
  // `refresh` lists the last folder again first.
  AERROR GetFile(const std::string& exact_path, std::shared_ptr<File>& node, bool refresh = false);
  // The folder that holds the path; PATH_NOT_FOUND when that is missing or a file.
  AERROR GetParent(const std::string& exact_path, std::shared_ptr<File>& parent);
  std::shared_ptr<File> Exists(const char* path, const std::string& process, bool refresh);
  AERROR ExistsPath(const char* path) override;
  AERROR GetFileID(const char* path, std::string& id) override;
  void InvalidateNegativeCacheExact(const char* path) override;
  void InvalidateNegativeCacheChildren(const char* path) override;

  // Names and attributes.
  int GetAttr(const char* path, struct stat* out, const std::string& process) override;
  int GetAttrByHandle(Handle handle, struct stat* out, const std::string& process) override;
  int PeekAttr(Handle handle, struct stat* out, bool* confirmed) override;
  int UtimeNs(const char* path, const FileTimes& times, Handle handle,
              const std::string& process) override;
  int Access(const char* path, int mask, const std::string& process) override;
  int ChangeMode(const char* path, unsigned short mode, const std::string& process) override;
  int ChangeOwner(const char* path, unsigned int user, unsigned int group,
                  const std::string& process) override;
  int StatFs(const char* path, struct statvfs* out, const std::string& process) override;
  bool IsSilent(platform::AwakeClock::time_point since) override;
  int MakeNode(const char* path, unsigned short mode, int device,
               const std::string& process) override;
  int MakeDir(const char* path, unsigned short mode, const std::string& process) override;
  int OpenDir(const char* path, const std::string& process) override;
  int ReleaseDir(const char* path, const std::string& process) override;
  int ReadDir(void* buffer, const char* path, const std::string& process,
              DirFiller filler) override;
  int ReadDir(const char* path, const std::string& process, RowCallback callback) override;
  int ReadDirFuse(void* buffer, const char* path, const std::string& process,
                  DirFiller filler) override;
  int Unlink(const char* path, const std::string& process) override;
  int RemoveDir(const char* path, const std::string& process) override;
  int Rename(const char* from, const char* to, const std::string& process) override;
  int RefuseUnseen(const char* path, bool is_rename, const std::string& process) override;

  // Open files.
  int Create(const char* path, unsigned short mode, int flags, Handle& handle,
             const std::string& process) override;
  int Open(const char* path, int flags, unsigned long disposition, Handle& handle,
           const std::string& process, bool office_flag) override;
  int Read(Handle handle, char* buffer, unsigned long size, long long offset,
           const std::string& process) override;
  int Write(Handle handle, const char* data, unsigned long size, long long offset, bool appends,
            const std::string& process) override;
  int Ftruncate(Handle handle, long long size, bool by_name, const std::string& process) override;
  int Flush(Handle handle, const std::string& process) override;
  int Sync(Handle handle, const std::string& process) override;
  int Release(Handle& handle, const std::string& process) override;

  // Uploads.
  void QueueFile(std::shared_ptr<FileOperation> node, const char* from) override;
  bool IsPathInWork(const std::string& path, const FileOperation* except) override;
  bool HasWaitingFiles() override { return node_queue_.HasWaiting(); }
  AERROR UploadCacheSave(const char* path, const char* target) override;
  AERROR UploadCacheRetry(const char* path) override;
  AERROR UploadCacheCancel(const char* path) override;
  // Switches the upload spool on, for the whole process, and settles what a crash has left in it.
  // False when it is on with other values. The mount service does not use a spool.
  TS_VISIBLE bool SetSpoolPath(const char* folder, const char* volume_key, long long cap_bytes);
  int CountUploadings() override;
  // What must come to an end before the server is up to date.
  struct PendingWork {
    unsigned uploads = 0;
    unsigned server_operations = 0;  // Queued deletes and moves, of all drives.
    unsigned deletes = 0;            // Those among them.
    unsigned time_updates = 0;
  };
  TS_VISIBLE PendingWork GetPendingWork() const;
  size_t CountOpenFiles() const { return handles_.All().size(); }
  bool HasNodesWithJobs() const { return !node_queue_.Nodes().empty(); }

  // The end of the mount.
  // The user's session ends, so Finalize waits for no upload that has stopped moving, also when it
  // has begun to wait already.
  void HurryUploads() { hurries_ = true; }
  void NoteUploadMoves() override { upload_moved_ = std::chrono::steady_clock::now(); }
  // For a forced unmount: no upload starts any more.
  void StopUploads();
  // The same; then all unsent files go to the keep folder, and the running uploads are aborted.
  void CancelUploadings();
  // What that does to each file, to this one; the drive goes on. False when there is no such file.
  TS_VISIBLE bool DebugCancelUploadingsFor(const char* path);
  // A service that is asked for too much may have a request wait for an hour, and one that is
  // silent for minutes. These end such waits: always, or only when nothing is left to be sent or
  // the drive is being forced off. What a server that speaks has been told to do goes on.
  void EndServiceWaits();
  void EndIdleServiceWaits();
  // First, and once: what has waited for the server's return goes out if that is back.
  void AskForWaitingUploads();
  void SetForcedUnmount(bool on) override;
  bool IsWriteCutByForcedUnmount(long long last_write_ms) override;
  bool IsGoingAway() override { return going_away_; }
  void ReleaseLeftHandles() override;
  void Finalize() override;
  void Destroy() override;

  // Changes made on the server.
  AERROR Added(const char* parent_id, const _FS_FILE_V2* file) override;
  AERROR Removed(const char* parent_id, const char* text, char separator, const char* id,
                 const char* name) override;
  AERROR Changed(const char* id, const _FS_FILE_V2* file) override;
  AERROR Refresh(const char* id) override;
  void RefreshFolder(const char* path) override;

  // File locks.
  AERROR FileLock(const char* path, std::string operated_by, bool by_self) override;
  AERROR FileUnlock(const char* path, std::string operated_by, bool by_self, bool force) override;
  std::optional<std::string> FindOtherLockHolder(const std::string& path) override;
  std::string GetLockedFileList() override { return locks_.ToJson(); }
  void ClearLockedFileList() override { locks_.Clear(); }

 private:
  struct _FS_PROTOCOL {
    std::string name;
    std::shared_ptr<IProtocol_V2> connector;
    std::shared_ptr<File> root;
  };
  using Protocols = std::vector<_FS_PROTOCOL>;
  static constexpr size_t kLongestName = 255;  // Bytes.

  // Never null; a registration replaces the list and leaves the old one as it was.
  std::shared_ptr<const Protocols> GetProtocols() const;
  // The same, after waiting a second for the first connector.
  std::shared_ptr<const Protocols> AwaitProtocols();
  static AERROR GetFileFromProtocol(std::string_view exact_path, std::shared_ptr<File> root,
                                    std::shared_ptr<File>& node, bool refresh);

  // Logs the outcome of a path operation and gives the kernel's answer.
  // `why`, if known: what the user was told.
  int Conclude(const char* operation, const std::string& process, AERROR result, const char* path,
               const std::string& why = {}) const;
  // Where listings lag behind writes, office programs wait up to two seconds until the path shows
  // as present or absent. Does nothing for other connectors and programs.
  void ConfirmOperated(FileOperation& node, const std::string& process,
                       const std::string& exact_path, bool present);
  // Whether a folder takes no file of this user's, or a file no change: `attribute` is that bit of
  // its record (closed_folder.h). The server is asked again, as he may have got more rights since.
  static bool RefusesToTake(File& node, unsigned attribute);
  // For a FolderRequest that has begun then.
  std::function<Silence()> WatchForSilence(
      platform::AwakeClock::time_point since = platform::AwakeClock::now()) const;
  AERROR CheckRenameLocks(const std::string& source, const std::string& target,
                          const std::string& process);
  // What a program sees under the path, without asking the server anew.
  ShownItem FindShown(const std::string& exact_path);
  AERROR RenameNode(const std::string& source, const std::string& target, const std::string& name,
                    const ShownItem& shown, const std::string& process, std::string* why);
  // Before a path is written over or deleted: waits until the tree knows what the server has
  // there. See AwaitRunningListing and AwaitRenamesFrom of FolderListing.
  AERROR AwaitNameSettled(const std::string& exact_path);
  // Waits while a rename is giving this name to another file.
  void WaitRenameOverSettled(const std::string& exact_path, const char* operation,
                             const std::string& process);

  // May the process open the document, given who else has? SHARING_VIOLATION or ACCESS_DENIED.
  // What can't be found out is allowed.
  AERROR CheckMSOfficeFilePermission(const char* path, const std::string& process, char mode,
                                     unsigned long disposition, bool flag);
  AERROR CheckOwnerFiles(const char* path, const std::string& process, char mode, bool claims);
  bool HasForeignOwnerFile(const char* document, const std::string& process);
  bool IsOfflineOnly(const std::string& process, const std::string& name);
  // Whether the server is not told what this program does to a "*.tmp" file.
  bool KeepsOfficeTempLocal(const File& node, const std::string& process) const;

  // The record of an item that is made now.
  static _FS_FILE_V2 NewItem(unsigned attributes, bool local_times);
  // 0, or the negative errno for a name that could never reach the server.
  int CheckNewName(const char* path) const;
  static AERROR CheckNotReserved(const std::string& exact_path);
  // The folder for a name that is sure to be free; ALREADY_EXISTS when it is taken. An item that
  // `stays_local` takes nothing from the server. With `unanswered`, which is set then, a silent
  // server's unlisted items don't count.
  AERROR FindPlaceForNewName(const char* path, bool stays_local, std::shared_ptr<File>& parent,
                             bool* unanswered = nullptr);
  AERROR CheckMayCreate(const char* path, const std::string& exact_path,
                        const std::string& process);
  AERROR CreateNewFile(File& parent, const std::string& name, const std::string& process,
                       HandleTable::Pointer& handle);
  AERROR CheckMayOpen(const std::string& exact_path, int flags, const std::string& process) const;
  Handle EnterHandle(HandleTable::Pointer handle, const std::string& exact_path, int flags);
  HandleTable::Pointer FindHandle(Handle id, const char* operation,
                                  const std::string& process) const;
  AERROR FindWriteHandle(Handle id, const char* operation, const std::string& process,
                         HandleTable::Pointer& handle);
  AERROR CloseHandle(_FS_HANDLE_EXT& handle, const std::string& process);
  void UploadIfOfficeLockFile(const HandleTable::Pointer& handle);

  int ReadFolder(const char* operation, const char* path, const std::string& process,
                 const std::function<AERROR(File&)>& read);
  AERROR DeleteNode(File& node, const std::string& exact_path, const std::string& process,
                    std::string* why);
  bool LiesOnThisDrive(const std::string& local_path) const;
  AERROR ControlUpload(const char* operation, const char* path,
                       const std::function<AERROR(File&)>& action);

  // The nodes that are queued, running or open for writing, once each.
  std::vector<NodeQueue::Node> NodesWithWork() const;
  std::chrono::steady_clock::time_point UnmountBegin();
  std::chrono::steady_clock::time_point UnmountDeadline();
  std::chrono::milliseconds CancelTimeout();
  // Until all jobs are done. False once the deadline has passed or, in a hurry, no upload moves.
  bool AwaitUploads(std::chrono::steady_clock::time_point deadline);
  void FinishRunningUploads();
  void KeepUnsavedFiles();
  void ClearTrees();

  const std::string mount_point_;
  std::atomic<FS_FEATURE> features_;
  std::atomic<INotifier*> notifier_ = nullptr;
  Config config_;

  mutable std::mutex mutex_;  // For the five that follow; a leaf.
  std::string name_ = "tsfs";
  std::string volume_name_;
  std::shared_ptr<IFSFilter> filter_;
  std::shared_ptr<IFSEvent> event_sink_;
  std::shared_ptr<const Protocols> protocols_;
  std::condition_variable protocol_added_;
  std::mutex registration_mutex_;  // One AddProtocol at a time; no request waits for it.

  HandleTable handles_;
  LockTable locks_;
  NegativeCache negative_cache_;
  RenameOverTable renames_over_;
  NodeQueue node_queue_;
  QuotaMonitor quota_monitor_{*this};

  std::atomic<long long> forced_unmount_ms_ = 0;
  std::atomic<bool> hurries_ = false;
  std::atomic<std::chrono::steady_clock::time_point> upload_moved_ = {};
  std::atomic<bool> uploads_stopped_ = false;
  std::atomic<bool> going_away_ = false;
  // The steps of the unmount follow one another, so these need no lock.
  UnsentRescue rescue_;
  bool has_asked_at_last_ = false;
  std::optional<std::chrono::steady_clock::time_point> unmount_begin_;
  std::optional<std::chrono::steady_clock::time_point> cancel_deadline_;
};
