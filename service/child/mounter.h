#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>

#include "filesystem/file_system_api.h"
#include "platform/logger.h"
#include "service/child/fs_event_sink.h"
#include "service/connector/connector_host.h"

// The flags that a drive's "mount_info" asks for.
MOUNTTYPE ComposeMountType(const JsonObject& mount_info);

// Turns a drive record into a mounted volume, and carries out the parent's requests on it. The file
// system library, its cache and its queues are bound for as long as it lives. One call at a time.
class CMounter {
 public:
  // The drive's events and its connector's write-backs go to `send`.
  CMounter(const JsonObject& drive, const EventSender& send);

  // Answers a code of common/control/result_codes.h.
  int TryMount();
  // Returns when the drive is gone, also one that was ejected earlier; then SUCCESS. Without
  // `force`, FS_UNMOUNT_EXIST_UPLOADING while uploads run. With it, their files are saved first.
  AERROR TryUnmount(bool force);
  // For the end of the service: lets uploads go on while they move, and saves the rest.
  AERROR FinishUploadsAndUnmount() { return TakeOff(FS_FinishUploadsAndUnmount); }

  bool IsMounted() const { return mounted_; }
  const std::string& mount_point() const { return mount_point_; }
  ProtocolManager& manager() { return host_.manager(); }

  // The requests answer FAILED, or an empty text, when the volume is not there.

  AERROR SetLogLevel(LOGLEVEL level);
  AERROR UpdateProtocolInfo(const JsonObject& protocol_info);
  // "cancel", "retry" or "save_as" for the failed upload that `data` names.
  AERROR UploadAPICommand(const JsonObject& data);

  // These paths begin with the mount point.
  AERROR CheckExistPath(const std::string& path);
  AERROR RefreshPath(const std::string& path);
  std::string GetFileID(const std::string& path);

  // These are paths inside the drive. The first of each pair is for a lock of this machine.
  AERROR FileLock(const std::string& path);
  AERROR FileLocked(const std::string& path, const std::string& operated_by);
  AERROR FileUnlock(const std::string& path, bool force);
  AERROR FileUnlocked(const std::string& path, const std::string& operated_by, bool force);
  std::string GetFileLockListOfLocal();
  void ClearLockedFile();

 private:
  std::string RemoteRoot();
  int AddFileProviderDomain();
  int EmptyMount();
  int AddProtocol(const std::string& remote_root);
  AERROR TakeOff(const std::function<AERROR(const char* mount_point)>& unmount);
  // Null while nothing is mounted, and after an eject.
  IFileSystem_V2* LiveFileSystem() const;
  template <class Request>
  AERROR OnFileSystem(const Request& request) const;
  template <class Request>
  AERROR OnPath(const std::string& path, const Request& request) const;

  const JsonObject drive_;
  const std::string mount_point_, volume_name_;
  const bool uses_file_provider_;
  ConnectorHost host_;
  const std::shared_ptr<FSEvent> events_;
  IFileSystem_V2* file_system_ = nullptr;
  std::atomic<bool> mounted_ = false;
};
