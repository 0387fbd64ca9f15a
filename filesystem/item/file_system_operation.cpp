#include "filesystem/item/file_system_operation.h"

#include <utility>

#include "common/path.h"

namespace {

const char* OrNull(const std::string& text) { return text.empty() ? nullptr : text.c_str(); }

}  // namespace

void FileSystemOperation::ReportError(FS_EVENT operation, AERROR result, const std::string& message,
                                      const std::string& child) {
  const auto sink = GetFSEvent();
  if (!sink) return;
  const auto name = [&](const std::string& path) {
    return child.empty() ? path : JoinPath(path, child);
  };
  sink->Error(operation, result, name(BuildLocalPath('/')).c_str(), name(BuildOriginPath()).c_str(),
              OrNull(message));
}

void FileSystemOperation::BeginUpload(UPLOAD_TYPE type, const std::string& path) {
  ReplaceRows(type, path, path);
  const auto sink = GetFSEvent();
  if (!sink) return;
  const std::string mount_point = GetMountPoint();
  sink->BeginUpload(type, (mount_point + '/' + path).c_str(),
                    (file_system_->GetVolumeLabel() + '/' + path).c_str(), nullptr,
                    mount_point.c_str(), path.c_str());

  // A close can be delivered so late that the file has another name by now, or has been sent.
  Rows& rows = rows_.Get();
  std::unique_lock lock(rows.lock);
  if (rows.begun == path) return;
  const bool failed = rows.failed && rows.failed->path == path;
  const ShownFailedRow row = failed ? *rows.failed : ShownFailedRow();
  lock.unlock();
  TellUploadEnd(type, row.end, path, row.message);
}

void FileSystemOperation::EndUpload(UPLOAD_TYPE type, UploadEnd end, const std::string& path,
                                    const std::string& message) {
  ReplaceRows(type, path);
  if (end.result != AERROR::SUCCESS) {
    Rows& rows = rows_.Get();
    std::lock_guard lock(rows.lock);
    rows.failed = {type, end, path, message};
  }
  TellUploadEnd(type, end, path, message);
}

void FileSystemOperation::ReplaceRows(UPLOAD_TYPE type, const std::string& path,
                                      const std::string& begun) {
  Rows& rows = rows_.Get();
  std::unique_lock lock(rows.lock);
  if (rows.failed && rows.failed->path == path) rows.failed.reset();
  const std::string last = std::exchange(rows.begun, begun);
  lock.unlock();
  if (!last.empty() && last != path) TellUploadEnd(type, AERROR::SUCCESS, last);
}

void FileSystemOperation::TellUploadEnd(UPLOAD_TYPE type, UploadEnd end, const std::string& path,
                                        const std::string& message) {
  const auto sink = GetFSEvent();
  if (!sink) return;
  const std::string mount_point = GetMountPoint();
  sink->EndUpload(type, end, (mount_point + '/' + path).c_str(),
                  (file_system_->GetVolumeLabel() + '/' + path).c_str(), OrNull(message),
                  mount_point.c_str(), path.c_str());
}

std::string FileSystemOperation::BegunRow() const {
  Rows* const rows = rows_.Find();
  if (!rows) return {};
  std::lock_guard lock(rows->lock);
  return rows->begun;
}

std::optional<FileSystemOperation::ShownFailedRow> FileSystemOperation::TakeShownFailedRow() {
  Rows& rows = rows_.Get();
  std::lock_guard lock(rows.lock);
  return std::exchange(rows.failed, std::nullopt);
}

bool FileSystemOperation::HasUploadRow() {
  Rows* const rows = rows_.Find();
  if (!rows) return false;
  std::lock_guard lock(rows->lock);
  return !rows->begun.empty() || rows->failed;
}

void FileSystemOperation::ShowRowUnderPresentName() {
  const std::string shown = BegunRow();
  if (!shown.empty() && shown != BuildPath('/')) ReportUploadBegin(UPLOAD_TYPE::kAsync);
}

void FileSystemOperation::EndUploadRow() {
  if (!HasUploadRow()) return;
  if (BegunRow().empty())
    ReportUploadBegin(UPLOAD_TYPE::kAsync);  // Only that takes a failure back.
  ReportUploadEnd(UPLOAD_TYPE::kAsync, AERROR::SUCCESS);
}
