#pragma once

#include <atomic>
#include <string>

#include "common/fs_event.h"
#include "service/connector/protocol_manager.h"

// Turns what a drive's file system and cache report into "fs_event" messages. A report that lacks
// a text which the clients need is dropped. Made with `new`, ended by `Release`.
class FSEvent final : public IFSEvent {
 public:
  FSEvent(std::string drive_label, EventSender send);

  // While set, the end of the volume is our own doing and not reported.
  void SetUnmounting(bool unmounting) { unmounting_ = unmounting; }
  // The volume has gone, by our doing or by an eject.
  bool VolumeIsGone() const { return gone_; }

  void Release() override { delete this; }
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
  void InsufficientCacheDrive(const char* cache_path, int free_gib) override;
  void InsufficientQuota(const char* volume_label, unsigned long long quota,
                         unsigned long long used) override;
  void ExceededCacheTotalSize(const char* volume_label) override;
  void ExceededWriteCache(const char* path, long long size) override;

 private:
  ~FSEvent() = default;

  void Send(const JsonObject& data) const;
  // `item` names the file; these add the rest.
  void SendProgress(JsonObject item, const char* method, const char* status) const;
  void SendFailedUpload(JsonObject item, AERROR result, const char* message) const;

  const std::string drive_label_;
  const EventSender send_;
  std::atomic<bool> unmounting_ = false, gone_ = false;
};
