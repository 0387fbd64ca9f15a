// Serves one file system to the kernel through FUSE.
#pragma once

#include <memory>
#include <shared_mutex>

#include "filesystem/base/export_service.h"
#include "platform/tsfuse.h"

class ExportServiceFUSE final : public IExportService, private platform::tsfuse::Operations {
 public:
  // Before Mount.
  void SetFileSystem(IFileSystemImpl* file_system) override { file_system_ = file_system; }
  int GetDriverState() override;
  AERROR Mount(MountParameter& parameter) override;
  platform::UniqueFd TakeBareFolder() override { return volume_->TakeBareFolder(); }
  void Wait() override;
  void Unmount() override;
  bool NotifyDirectoryChange(const std::string& path, NOTIFYEVENT event) override;

 private:
  using Handle = platform::tsfuse::Handle;
  using OpenedFile = platform::tsfuse::OpenedFile;
  using Target = platform::tsfuse::Target;

  int GetAttr(const Target& file, struct stat* out) override;
  int ChangeMode(const Target& file, mode_t mode) override;
  int ChangeOwner(const Target& file, uid_t user, gid_t group) override;
  int Truncate(const Target& file, long long size) override;
  int SetTimes(const Target& file, time_t access, time_t modification) override;
  int MakeNode(const std::string& path, mode_t mode, dev_t device) override;
  int MakeDir(const std::string& path, mode_t mode) override;
  int Unlink(const std::string& path) override;
  int RemoveDir(const std::string& path) override;
  int Rename(const std::string& from, const std::string& to) override;
  int RefuseUnseen(const std::string& path, bool is_rename) override;
  int Create(const std::string& path, mode_t mode, int flags, OpenedFile* out) override;
  int Open(const std::string& path, int flags, OpenedFile* out) override;
  int Read(Handle file, char* buffer, size_t size, long long offset) override;
  int Write(Handle file, const char* data, size_t size, long long offset, bool appends) override;
  int Flush(Handle file) override;
  int Sync(Handle file) override;
  int Release(Handle file) override;
  int OpenDir(const std::string& path) override;
  int ReadDir(const std::string& path, std::vector<platform::tsfuse::DirEntry>* out) override;
  int ReleaseDir(const std::string& path) override;
  int StatFs(struct statvfs* out) override;
  bool IsSilent(platform::AwakeClock::time_point since) override;

  int Describe(OpenedFile* file);

  IFileSystemImpl* file_system_ = nullptr;
  MountParameter parameter_;
  std::shared_mutex volume_mutex_;  // Taken exclusively only to end the volume.
  std::unique_ptr<platform::tsfuse::Volume> volume_;
};
