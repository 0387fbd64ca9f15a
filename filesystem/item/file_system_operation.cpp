#include "filesystem/item/file_system_operation.h"

#include <utility>

#include "common/text.h"

namespace {

constexpr int kNoUserAction = 1;

const char* OrNull(const std::string& text) { return text.empty() ? nullptr : text.c_str(); }

}  // namespace

bool FileSystemOperation::HasDriveFeature(FS_FEATURE bits) const {
  return file_system_ && (file_system_->GetFeature() & bits);
}

std::shared_ptr<IFSEvent> FileSystemOperation::GetFSEvent() {
  return file_system_ ? file_system_->GetFSEvent() : nullptr;
}

_FS_SETTINGS FileSystemOperation::GetConfig() {
  return config_ ? config_->GetConfig() : _FS_SETTINGS{};
}

std::string FileSystemOperation::GetMountPoint() {
  return file_system_ ? file_system_->GetMountPoint() : std::string();
}

std::string FileSystemOperation::GetVolumeLabel() {
  return file_system_ ? file_system_->GetVolumeLabel() : std::string();
}

std::shared_ptr<IFSFilter> FileSystemOperation::GetFSFilter() {
  return file_system_ ? file_system_->GetFSFilter() : nullptr;
}

INotifier* FileSystemOperation::GetNotifier() {
  return file_system_ ? file_system_->GetNotifier() : nullptr;
}

void FileSystemOperation::BeginUpload(UPLOAD_TYPE type, const char* path, const char* origin_path,
                                      const char* message, const char* mount_point,
                                      const char* id) {
  ForgetFailedRow(id);
  EndBegunRow(type, mount_point, id, BegunRow{OrEmpty(path), OrEmpty(origin_path), OrEmpty(id)});
  const auto sink = GetFSEvent();
  if (!sink) return;
  sink->BeginUpload(type, path, origin_path, message, mount_point, id);

  // A close can be delivered so late that the file has another name by now, or has been sent.
  Failure& failure = failure_.Get();
  std::unique_lock lock(failure.lock);
  if (failure.begun && failure.begun->id == OrEmpty(id)) return;
  const bool failed = failure.row && failure.row->id == OrEmpty(id);
  const UploadEnd end = failed ? failure.row->end : AERROR::SUCCESS;
  const std::string why = failed ? failure.row->message : "";
  lock.unlock();
  sink->EndUpload(type, end, path, origin_path, OrNull(why), mount_point, id);
}

void FileSystemOperation::EndBegunRow(UPLOAD_TYPE type, const char* mount_point, const char* id,
                                      std::optional<BegunRow> next) {
  Failure& failure = failure_.Get();
  std::unique_lock lock(failure.lock);
  const std::optional<BegunRow> last = std::exchange(failure.begun, std::move(next));
  lock.unlock();
  const auto sink = GetFSEvent();
  if (!sink || !last || last->id == OrEmpty(id)) return;
  sink->EndUpload(type, AERROR::SUCCESS, last->path.c_str(), last->origin_path.c_str(), nullptr,
                  mount_point, last->id.c_str());
}

std::string FileSystemOperation::BegunRowId() const {
  Failure* const failure = failure_.Find();
  if (!failure) return {};
  std::lock_guard lock(failure->lock);
  return failure->begun ? failure->begun->id : std::string();
}

void FileSystemOperation::Uploading(const char* path, const char* origin_path, long long total,
                                    long long sent, double speed, const char* mount_point,
                                    const char* id) {
  if (auto sink = GetFSEvent())
    sink->Uploading(path, origin_path, total, sent, speed, mount_point, id);
}

void FileSystemOperation::EndUpload(UPLOAD_TYPE type, UploadEnd end, const char* path,
                                    const char* origin_path, const char* message,
                                    const char* mount_point, const char* id) {
  EndBegunRow(type, mount_point, id);
  if (end.result == AERROR::SUCCESS) {
    ForgetFailedRow(id);
  } else {
    Failure& failure = failure_.Get();
    std::lock_guard lock(failure.lock);
    failure.row =
        std::make_unique<ShownFailedRow>(type, end, OrEmpty(path), OrEmpty(origin_path),
                                         OrEmpty(message), OrEmpty(mount_point), OrEmpty(id));
  }
  if (auto sink = GetFSEvent())
    sink->EndUpload(type, end, path, origin_path, message, mount_point, id);
}

void FileSystemOperation::Error(FS_EVENT operation, AERROR result, const char* path,
                                const char* origin_path, const char* message) {
  if (auto sink = GetFSEvent()) sink->Error(operation, result, path, origin_path, message);
}

int FileSystemOperation::UserAction(AERROR reason, const char* title, const char* text,
                                    char* answer, int capacity) {
  auto sink = GetFSEvent();
  return sink ? sink->UserAction(reason, title, text, answer, capacity) : kNoUserAction;
}

void FileSystemOperation::Unmounted(const char* mount_point) {
  if (auto sink = GetFSEvent()) sink->Unmounted(mount_point);
}

void FileSystemOperation::BeginSave(const char* path, const char* origin_path,
                                    const char* target_path) {
  if (auto sink = GetFSEvent()) sink->BeginSave(path, origin_path, target_path);
}

void FileSystemOperation::EndSave(AERROR result, const char* path, const char* origin_path,
                                  const char* target_path, const char* message) {
  if (auto sink = GetFSEvent()) sink->EndSave(result, path, origin_path, target_path, message);
}

void FileSystemOperation::Unlock(const char* path, const char* file_id) {
  if (auto sink = GetFSEvent()) sink->Unlock(path, file_id);
}

void FileSystemOperation::InsufficientQuota(const char* volume_label, unsigned long long quota,
                                            unsigned long long used) {
  if (auto sink = GetFSEvent()) sink->InsufficientQuota(volume_label, quota, used);
}

void FileSystemOperation::ExceededWriteCache(const char* path, long long size) {
  if (auto sink = GetFSEvent()) sink->ExceededWriteCache(path, size);
}

void FileSystemOperation::ReportError(FS_EVENT operation, AERROR result,
                                      const std::string& message) {
  Error(operation, result, BuildLocalPath('/').c_str(), BuildOriginPath().c_str(), OrNull(message));
}

void FileSystemOperation::ReportUploadBegin(UPLOAD_TYPE type) {
  BeginUpload(type, BuildLocalPath('/').c_str(), BuildOriginPath().c_str(), nullptr,
              GetMountPoint().c_str(), BuildPath('/').c_str());
}

void FileSystemOperation::ReportUploadEnd(UPLOAD_TYPE type, UploadEnd end,
                                          const std::string& message) {
  EndUpload(type, end, BuildLocalPath('/').c_str(), BuildOriginPath().c_str(), OrNull(message),
            GetMountPoint().c_str(), BuildPath('/').c_str());
}

bool FileSystemOperation::TakeShownFailedRow(ShownFailedRow& out) {
  Failure& failure = failure_.Get();
  std::lock_guard lock(failure.lock);
  if (!failure.row) return false;
  out = std::move(*failure.row);
  failure.row.reset();
  return true;
}

bool FileSystemOperation::HasUploadRow() {
  Failure* const failure = failure_.Find();
  if (!failure) return false;
  std::lock_guard lock(failure->lock);
  return failure->begun || failure->row;
}

void FileSystemOperation::ShowRowUnderPresentName() {
  const std::string shown = BegunRowId();
  if (!shown.empty() && shown != BuildPath('/')) ReportUploadBegin(UPLOAD_TYPE::kAsync);
}

void FileSystemOperation::EndUploadRow() {
  if (!HasUploadRow()) return;
  if (BegunRowId().empty())
    ReportUploadBegin(UPLOAD_TYPE::kAsync);  // Only that takes a failure back.
  ReportUploadEnd(UPLOAD_TYPE::kAsync, AERROR::SUCCESS);
}

void FileSystemOperation::ForgetFailedRow(const char* id) {
  Failure& failure = failure_.Get();
  std::lock_guard lock(failure.lock);
  if (id && failure.row && failure.row->id == id) failure.row.reset();
}
