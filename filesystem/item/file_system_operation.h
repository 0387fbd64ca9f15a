// How a node reaches its file system: settings, names, and the relay of events to the sink.
#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>
#include <string>

#include "common/fs_event.h"
#include "filesystem/base/file_system_internal.h"
#include "filesystem/base/lazy.h"
#include "filesystem/base/notifier.h"
#include "filesystem/base/settings.h"

// What the progress callback of an upload needs of the node that uploads.
struct ITransferCallbackContext {
  // How far it has come; the same number may come again and again.
  virtual void NoteTransferred(long long done) = 0;
  // When progress was last reported.
  virtual std::chrono::steady_clock::time_point GetTransferCallbackCheckpoint() = 0;
  virtual void SetTransferCallbackCheckpoint(std::chrono::steady_clock::time_point time) = 0;
  // The names below the root, without a leading separator; empty for the root.
  virtual std::string BuildPath(char separator) = 0;
  // The same behind the mount point, and behind the volume label.
  virtual std::string BuildLocalPath(char separator) = 0;
  virtual std::string BuildOriginPath() = 0;
  virtual std::shared_ptr<IFSEvent> GetFSEvent() = 0;
  virtual _FS_SETTINGS GetConfig() = 0;
  virtual std::string GetMountPoint() = 0;

 protected:
  ~ITransferCallbackContext() = default;
};

// Without a file system, settings or sink every question has an empty answer and every event is
// dropped. The sink is called on the caller's thread.
class FileSystemOperation : public ITransferCallbackContext, public IFSEvent {
 public:
  // The failed upload that the user is shown for a node.
  struct ShownFailedRow {
    UPLOAD_TYPE type = UPLOAD_TYPE::kAsync;
    UploadEnd end = AERROR::SUCCESS;
    std::string path, origin_path, message, mount_point, id;
  };

  // Neither is owned; both outlive the node's last use.
  FileSystemOperation(IFileSystemInternal* file_system, IFSConfig* config)
      : file_system_(file_system), config_(config) {}
  virtual ~FileSystemOperation() = default;

  IFileSystemInternal* GetFileSystem() const { return file_system_; }
  IFSConfig* GetConfigSource() const { return config_; }
  bool HasDriveFeature(FS_FEATURE bits) const;

  std::shared_ptr<IFSEvent> GetFSEvent() override;
  _FS_SETTINGS GetConfig() override;
  std::string GetMountPoint() override;
  std::string GetVolumeLabel();
  std::shared_ptr<IFSFilter> GetFSFilter();
  INotifier* GetNotifier();

  // Nodes are owned through shared pointers only.
  void Release() override {}

  void BeginUpload(UPLOAD_TYPE type, const char* path, const char* origin_path, const char* message,
                   const char* mount_point, const char* id) override;
  void Uploading(const char* path, const char* origin_path, long long total, long long sent,
                 double speed, const char* mount_point, const char* id) override;
  void EndUpload(UPLOAD_TYPE type, UploadEnd end, const char* path, const char* origin_path,
                 const char* message, const char* mount_point, const char* id) override;
  void Error(FS_EVENT operation, AERROR result, const char* path, const char* origin_path,
             const char* message) override;
  int UserAction(AERROR reason, const char* title, const char* text, char* answer,
                 int capacity) override;
  void Unmounted(const char* mount_point) override;
  void BeginSave(const char* path, const char* origin_path, const char* target_path) override;
  void EndSave(AERROR result, const char* path, const char* origin_path, const char* target_path,
               const char* message) override;
  void Unlock(const char* path, const char* file_id) override;
  void InsufficientQuota(const char* volume_label, unsigned long long quota,
                         unsigned long long used) override;
  void ExceededWriteCache(const char* path, long long size) override;
  // The cache tells the sink of these two itself.
  void InsufficientCacheDrive(const char*, int) override {}
  void ExceededCacheTotalSize(const char*) override {}

  // The same events for this node, under its present paths. An empty message is none. A begin also
  // ends the row under an earlier name.
  void ReportError(FS_EVENT operation, AERROR result, const std::string& message);
  void ReportUploadBegin(UPLOAD_TYPE type);
  void ReportUploadEnd(UPLOAD_TYPE type, UploadEnd end, const std::string& message = {});

  // A failed EndUpload stores the row; a begin or a success under the same id takes it back.
  bool TakeShownFailedRow(ShownFailedRow& out);
  // Whether the user is shown an upload of this node, waiting or failed; and the end of that row
  // where no upload is going to come.
  bool HasUploadRow();
  void EndUploadRow();
  // For an upload that has waited while its file, or a folder above it, was renamed.
  void ShowRowUnderPresentName();

 private:
  struct BegunRow {
    std::string path, origin_path, id;
  };
  struct Failure {
    std::mutex lock;  // A leaf.
    std::unique_ptr<ShownFailedRow> row;
    std::optional<BegunRow> begun;  // Waiting or under way. Its end is told under the same id.
  };

  void ForgetFailedRow(const char* id);
  // Replaces what is shown by `next`, and ends it if that is another row.
  void EndBegunRow(UPLOAD_TYPE type, const char* mount_point, const char* id,
                   std::optional<BegunRow> next = {});
  std::string BegunRowId() const;  // Empty without one.

  IFileSystemInternal* const file_system_;
  IFSConfig* const config_;
  Lazy<Failure> failure_;
};
