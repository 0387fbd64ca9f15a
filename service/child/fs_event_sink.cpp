#include "service/child/fs_event_sink.h"

#include <filesystem>

#include "common/log.h"
#include "common/rfc3339.h"
#include "common/text.h"
#include "service/pipe/messages.h"

namespace {

const char* UploadTypeToString(UPLOAD_TYPE type) {
  switch (type) {
    case UPLOAD_TYPE::kSync:
      return "sync";
    case UPLOAD_TYPE::kAsync:
      return "async";
    case UPLOAD_TYPE::kRealtime:
      return "realtime";
  }
  return "unknown";
}

// Null where the result says it.
const char* CauseName(UPLOAD_CAUSE cause) {
  switch (cause) {
    case UPLOAD_CAUSE::kResult:
      break;
    case UPLOAD_CAUSE::kDownload:
      return "download";
    case UPLOAD_CAUSE::kSavedByOthers:
      return "saved_by_others";
    case UPLOAD_CAUSE::kLockedByOthers:
      return "locked_by_others";
    case UPLOAD_CAUSE::kAwaitsServer:
      return "awaits_server";
  }
  return nullptr;
}

const char* OperationName(FS_EVENT operation) {
  switch (operation) {
    case FS_EVENT::kReadDir:
      return "readdir";
    case FS_EVENT::kCreateFile:
      return "create_file";
    case FS_EVENT::kRead:
      return "read";
    case FS_EVENT::kCreateDirectory:
      return "create_directory";
    case FS_EVENT::kDelete:
    case FS_EVENT::kLateDelete:
      return "delete";
    case FS_EVENT::kMove:
    case FS_EVENT::kLateMove:
      return "move";
    case FS_EVENT::kRename:
    case FS_EVENT::kLateRename:
      return "rename";
  }
  return nullptr;
}

bool IsLate(FS_EVENT operation) {
  using enum FS_EVENT;
  return operation == kLateDelete || operation == kLateMove || operation == kLateRename;
}

JsonObject UploadItem(const char* path, const char* origin_path, const char* mount_point,
                      const char* id) {
  return JsonOf(
      {{"path", path}, {"origin_path", origin_path}, {"mount_point", mount_point}, {"id", id}});
}

JsonObject SaveItem(const char* path, const char* origin_path, const char* target_path) {
  return JsonOf({{"path", path}, {"origin_path", origin_path}, {"target_path", target_path}});
}

void DescribeError(JsonObject& data, const char* operation, AERROR result, const char* message) {
  data.Insert("method", "error");
  data.Insert("status", 0);
  if (operation) data.Insert("op", operation);
  data.Insert("aerror", static_cast<int>(result));
  data.Insert("message", GetAERRORA(result));
  if (message) data.Insert("protmsg", message);
}

}  // namespace

FSEvent::FSEvent(std::string drive_label, EventSender send)
    : drive_label_(std::move(drive_label)), send_(std::move(send)) {}

void FSEvent::Send(const JsonObject& data) const { send_(FsEventMessage(data)); }

void FSEvent::SendProgress(JsonObject item, const char* method, const char* status) const {
  item.Insert("method", method);
  item.Insert("status", status);
  item.Insert("drive_label", drive_label_);
  Send(item);
}

void FSEvent::SendFailedUpload(JsonObject item, AERROR result, const char* message) const {
  DescribeError(item, "upload", result, message);
  Send(item);
}

void FSEvent::BeginUpload(UPLOAD_TYPE type, const char* path, const char* origin_path, const char*,
                          const char* mount_point, const char* id) {
  if (!path || !origin_path || !mount_point || !id) return;
  JsonObject item = UploadItem(path, origin_path, mount_point, id);
  item.Insert("type", UploadTypeToString(type));
  SendProgress(std::move(item), "upload", "begin");
}

void FSEvent::Uploading(const char* path, const char* origin_path, long long total, long long sent,
                        double speed, const char* mount_point, const char* id) {
  if (!path || !origin_path || !mount_point || !id) return;
  JsonObject item = UploadItem(path, origin_path, mount_point, id);
  item.Insert("total", total);
  item.Insert("sent", sent);
  item.Insert("speed", speed);
  SendProgress(std::move(item), "upload", "uploading");
}

void FSEvent::EndUpload(UPLOAD_TYPE type, UploadEnd end, const char* path, const char* origin_path,
                        const char* message, const char* mount_point, const char* id) {
  if (!path || !origin_path || !mount_point || !id) return;
  JsonObject item = UploadItem(path, origin_path, mount_point, id);
  item.Insert("type", UploadTypeToString(type));
  SendProgress(item, "upload", "finished");
  if (end.result == AERROR::SUCCESS) return;
  TS_LOG(DEBUG, kLogService, "UPLOAD-FAILNOTI-EVENT origin_path=%s type=%s err=%d", origin_path,
         UploadTypeToString(type), end.result);
  if (const char* const cause = CauseName(end.cause)) item.Insert("cause", cause);
  SendFailedUpload(std::move(item), end.result, message);
}

void FSEvent::Error(FS_EVENT operation, AERROR result, const char* path, const char* origin_path,
                    const char* message) {
  if (!path || !origin_path) return;
  JsonObject data =
      JsonOf({{"drive_label", drive_label_}, {"path", path}, {"origin_path", origin_path}});
  DescribeError(data, OperationName(operation), result, message);
  if (IsLate(operation)) data.Insert("late", true);
  JsonObject event = FsEventMessage(data);
  event.Insert("timestamp", GetSystemTimeRfc3339());
  send_(event);
}

// There is nobody to ask.
int FSEvent::UserAction(AERROR, const char*, const char*, char*, int) { return AERROR::FAILED; }

// The file system calls this under locks of its own, so it takes none that a request holds.
void FSEvent::Unmounted(const char* mount_point) {
  gone_ = true;
  if (!mount_point || unmounting_) return;
  Send(JsonOf({{"method", "disconnected"},
               {"state", "by_finder"},
               {"drive_label", drive_label_},
               {"drive", mount_point}}));
}

void FSEvent::BeginSave(const char* path, const char* origin_path, const char* target_path) {
  if (!path || !origin_path || !target_path) return;
  SendProgress(SaveItem(path, origin_path, target_path), "uploadsave", "begin");
}

void FSEvent::EndSave(AERROR result, const char* path, const char* origin_path,
                      const char* target_path, const char* message) {
  if (!path || !origin_path || !target_path) return;
  const JsonObject item = SaveItem(path, origin_path, target_path);
  SendProgress(item, "uploadsave", "finished");
  if (result != AERROR::SUCCESS) SendFailedUpload(item, result, message);
}

void FSEvent::Unlock(const char* path, const char* file_id) {
  if (!path || !file_id) return;
  Send(JsonOf({{"method", "fs_file_unlock"},
               {"drive_label", drive_label_},
               {"path", path},
               {"file_id", file_id}}));
}

void FSEvent::InsufficientCacheDrive(const char* cache_path, int free_gib) {
  std::error_code error;  // The drive knows its folder by a descriptor, which tells people nothing.
  const std::string folder = std::filesystem::canonical(OrEmpty(cache_path), error);
  Send(JsonOf({{"method", "insufficient_cache_drive"},
               {"cache_path", error ? std::string(OrEmpty(cache_path)) : folder},
               {"free_space", free_gib},
               {"show_noti", true}}));
}

void FSEvent::InsufficientQuota(const char* volume_label, unsigned long long quota,
                                unsigned long long used) {
  const unsigned long long free_space = quota > used ? quota - used : 0;
  TS_LOG(DEBUG, kLogService, "%s: label=%s quota=%llu used=%llu free=%llu show_noti=%d", __func__,
         OrEmpty(volume_label), quota, used, free_space, false);
  Send(JsonOf({{"method", "insufficient_quota"},
               {"show_noti", false},
               {"drive_label", OrEmpty(volume_label)},
               {"quota", quota},
               {"used", used},
               {"free_space", free_space}}));
}

void FSEvent::ExceededCacheTotalSize(const char* volume_label) {
  Send(JsonOf({{"method", "exceeded_cache_limit"},
               {"show_noti", true},
               {"drive_label", OrEmpty(volume_label)}}));
}

void FSEvent::ExceededWriteCache(const char* path, long long size) {
  Send(JsonOf({{"method", "exceeded_write_cache"},
               {"show_noti", true},
               {"path", OrEmpty(path)},
               {"size", size}}));
}
