#include "standins/fskit/folder_drive.h"

#include <sys/stat.h>

#include "common/path.h"
#include "filesystem/base/exact_path.h"
#include "service/pipe/messages.h"
#include "standins/fskit/script.h"

namespace tsfsext {
namespace {

constexpr const char* kTokens[] = {"access_token", "refresh_token"};

// A local folder's id is its path.
std::string ServedFolder(const JsonObject& config) {
  const std::string chosen = config.TextAt("remote_root");
  return chosen.empty() || chosen == "/" ? config.TextAt("root_path") : chosen;
}

JsonObject TextReply(const std::string& text) {
  return JsonOf({{"cmd", "result_string"}, {"result", text}});
}

}  // namespace

FolderDrive::FolderDrive(const JsonObject& config)
    : folder_(ServedFolder(config)),
      label_(config.TextAt("volume_name")),
      read_only_(config.BoolAt("read_only")) {}

std::string FolderDrive::OnDisk(const std::string& path) const {
  return JoinPath(folder_, std::string_view(path).substr(1));
}

int FolderDrive::CheckChange(const std::string& path, OwnLock own_lock) const {
  if (read_only_) return EROFS;
  const std::string exact = ToExactPath(path.c_str());
  const bool strict = own_lock == OwnLock::kRefuses;
  const AERROR lock = locks_.CheckPathNotLocked(exact, strict);
  return -ConvertAERROR(lock != AERROR::SUCCESS ? lock
                                                : locks_.IsLockedFileInFolder(exact, strict));
}

void FolderDrive::OnFileRemoved(const std::string& path) {
  if (locks_.CheckPathNotLocked(ToExactPath(path.c_str()), true) == AERROR::SUCCESS) return;
  const JsonObject event = FsEventMessage(JsonOf({{"method", "fs_file_unlock"},
                                                  {"drive_label", label_},
                                                  {"path", path},
                                                  {"file_id", OnDisk(path)}}));
  const std::lock_guard lock(mutex_);
  events_.Push(event.ToText(), tsfsctl::EventKind::kImportant);
}

JsonObject FolderDrive::Answer(const JsonObject& request) {
  const std::string method = request.TextAt("cmd");
  if (method == "get_protocol_info") {
    return TextReply(JsonOf({{"values", CurrentValues()}}).ToText());
  }
  if (method == "get_file_lock_list_of_local") return TextReply(locks_.ToJson());
  if (method == "get_file_id") {
    const std::string path = request.TextAt("data/path");
    return TextReply(Exists(path) ? OnDisk(path) : "");
  }
  const int result = Perform(method, request);
  return JsonOf({{"cmd", "result"}, {"data", JsonOf({{"result", result}})}});
}

AERROR FolderDrive::Perform(const std::string& method, const JsonObject& request) {
  if (method.starts_with("file_")) return ChangeLock(method, request["data"]);
  if (method == "update_protocol_info") return UpdateTokens(request.TextAt("param2"));
  if (method == "exists_path") {
    return Exists(request.TextAt("data/path")) ? AERROR::SUCCESS : AERROR::PATH_NOT_FOUND;
  }
  if (method == "upload_api_command") return AERROR::FILE_NOT_FOUND;  // Nothing ever waits.
  if (method == "clear_locked_file") {
    locks_.Clear();
  } else if (method == "apply_locked_file_list") {
    for (const JsonObject& file : request.ItemsAt("data/files")) {
      ChangeLock(file.BoolAt("by_self") ? "file_lock" : "file_locked", file);
    }
  } else if (method != "refresh_path" && method != "set_loglevel" && method != "force_unmount") {
    return AERROR::NOT_SUPPORTED;  // Those three ask nothing of a drive without cache and log.
  }
  return AERROR::SUCCESS;
}

AERROR FolderDrive::ChangeLock(const std::string& method, const JsonObject& data) {
  const std::string path = ToExactPath(data.TextAt("file_id").c_str());
  if (method == "file_unlock" || method == "file_unlocked") {
    return locks_.Unlock(path, method == "file_unlock", data.BoolAt("force"));
  }
  if (method != "file_lock" && method != "file_locked") return AERROR::NOT_SUPPORTED;
  locks_.Lock(path, data.TextAt("operated_by"), method == "file_lock");
  return AERROR::SUCCESS;
}

AERROR FolderDrive::UpdateTokens(const std::string& protocol_info) {
  const auto info = JsonObject::Parse(protocol_info);
  if (!info) return AERROR::FAILED;
  const std::lock_guard lock(mutex_);
  for (const char* token : kTokens) {
    if (info->Find(token)) tokens_.Insert(token, info->TextAt(token));
  }
  return AERROR::SUCCESS;
}

JsonObject FolderDrive::CurrentValues() {
  const JsonObject script = ReadScript();
  if (const auto scripted = script.Find("values")) return scripted->Copy();
  const std::lock_guard lock(mutex_);
  return tokens_.Copy();
}

bool FolderDrive::Exists(const std::string& path) const {
  struct stat status;
  const std::string inside = "/" + ToExactPath(path.c_str(), /*keep_case=*/true);
  return path.starts_with('/') && lstat(OnDisk(inside).c_str(), &status) == 0;
}

std::string FolderDrive::DrainEvents() {
  const JsonObject script = ReadScript();
  const std::lock_guard lock(mutex_);
  if (const auto events = script.Find("events"); events && events->ToText() != scripted_events_) {
    scripted_events_ = events->ToText();
    for (const JsonObject& event : script.ItemsAt("events")) {
      events_.Push(event.ToText(), tsfsctl::EventKind::kDroppable);
    }
  }
  return events_.Drain();
}

}  // namespace tsfsext
