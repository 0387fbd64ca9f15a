#include "fileview/locks/locked_context.h"

FBLockedContext::FBLockedContext(LockChannel channel, std::string type, std::string title,
                                 Exists exists)
    : channel_(std::move(channel)),
      type_(std::move(type)),
      title_(std::move(title)),
      exists_(std::move(exists)) {}

int FBLockedContext::GetLockedFilesList(std::string& text) {
  const std::optional<JsonObject> list = channel_.FetchList();
  if (!list) return AERROR::FAILED;
  list_ = *list;
  files_ = list_.ItemsAt("files");
  text = list_.ToText();
  return AERROR::SUCCESS;
}

int FBLockedContext::GetLockedFile(int index, std::string& file_id, std::string& operated_by,
                                   std::string& device_name, bool& exists) {
  if (index >= GetLockedCount()) return AERROR::ACCESS_VIOLATION;
  if (index < 0 || index >= std::ssize(files_) || !files_[index].IsObject()) return AERROR::FAILED;
  const JsonObject& file = files_[index];
  file_id = file.TextAt("file_id");
  operated_by = file.TextAt("operated_by");
  device_name = file.TextAt("device_name");
  exists = exists_(file.TextAt("file_path"));
  return AERROR::SUCCESS;
}
