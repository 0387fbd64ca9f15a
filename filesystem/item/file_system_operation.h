// How a node reaches its file system: settings, names, and what the user is told.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "common/fs_event.h"
#include "filesystem/base/file_system_internal.h"
#include "filesystem/base/lazy.h"
#include "filesystem/base/notifier.h"
#include "filesystem/base/settings.h"

// Without a sink every event is dropped. It is called on the caller's thread.
class FileSystemOperation {
 public:
  // The failed upload that the user is shown for a node.
  struct ShownFailedRow {
    UPLOAD_TYPE type = UPLOAD_TYPE::kAsync;
    UploadEnd end = AERROR::SUCCESS;
    std::string path, message;
  };

  // Neither is owned; both outlive the node's last use.
  FileSystemOperation(IFileSystemInternal* file_system, IFSConfig* config)
      : file_system_(file_system), config_(config) {}
  virtual ~FileSystemOperation() = default;

  IFileSystemInternal* GetFileSystem() const { return file_system_; }
  IFSConfig* GetConfigSource() const { return config_; }
  bool HasDriveFeature(FS_FEATURE bits) const { return file_system_->GetFeature() & bits; }
  std::shared_ptr<IFSEvent> GetFSEvent() const { return file_system_->GetFSEvent(); }
  _FS_SETTINGS GetConfig() const { return config_->GetConfig(); }
  std::string GetMountPoint() const { return file_system_->GetMountPoint(); }
  std::shared_ptr<IFSFilter> GetFSFilter() const { return file_system_->GetFSFilter(); }

  // The names below the root, without a leading separator; empty for the root.
  virtual std::string BuildPath(char separator) = 0;
  // The same behind the mount point, and behind the volume label.
  std::string BuildLocalPath(char separator) {
    return GetMountPoint() + '/' + BuildPath(separator);
  }
  std::string BuildOriginPath() { return file_system_->GetVolumeLabel() + '/' + BuildPath('/'); }

  // An empty message is none. `child`: it is about the item of that name in this folder.
  void ReportError(FS_EVENT operation, AERROR result, const std::string& message,
                   const std::string& child = {});

  // ---- The row that the user is shown for the node's upload ----

  // It goes by the path that the file had when it began. A begin also ends the row under an earlier
  // one.
  void BeginUpload(UPLOAD_TYPE type, const std::string& path);
  void EndUpload(UPLOAD_TYPE type, UploadEnd end, const std::string& path,
                 const std::string& message = {});
  // Under its present path.
  void ReportUploadBegin(UPLOAD_TYPE type) { BeginUpload(type, BuildPath('/')); }
  void ReportUploadEnd(UPLOAD_TYPE type, UploadEnd end, const std::string& message = {}) {
    EndUpload(type, end, BuildPath('/'), message);
  }
  // A failed end stores the row; a begin or a success under the same path takes it back.
  std::optional<ShownFailedRow> TakeShownFailedRow();
  // Whether the user is shown an upload of this node, waiting or failed; and the end of that row
  // where no upload is going to come.
  bool HasUploadRow();
  void EndUploadRow();
  // For an upload that has waited while its file, or a folder above it, was renamed.
  void ShowRowUnderPresentName();

 private:
  struct Rows {
    std::mutex lock;  // A leaf.
    std::optional<ShownFailedRow> failed;
    std::string begun;  // The path of what waits or is under way; empty for none.
  };

  // Forgets the failed row of `path`, and ends the begun one unless it is of that path.
  void ReplaceRows(UPLOAD_TYPE type, const std::string& path, const std::string& begun = {});
  std::string BegunRow() const;
  void TellUploadEnd(UPLOAD_TYPE type, UploadEnd end, const std::string& path,
                     const std::string& message = {});

  IFileSystemInternal* const file_system_;
  IFSConfig* const config_;
  Lazy<Rows> rows_;
};
