#include "fileview/transfers/file_operation.h"

#include "browse/placement.h"
#include "browse/server_files.h"
#include "common/folder_link.h"
#include "common/local_transfer.h"
#include "common/path.h"
#include "common/protocol_call.h"
#include "common/protocol_table.h"
#include "common/text.h"
#include "fileview/parts/fb_event.h"
#include "fileview/parts/file_looks.h"

namespace {

std::atomic<int> last_transfer = 0;

}  // namespace

FileOperation::FileOperation(std::shared_ptr<IProtocol_V2> protocol, FileRecord file)
    : protocol_(std::move(protocol)) {
  SetFileData(std::move(file));
  handle_->progress_context = this;
  handle_->progress = [](long long total, long long now, double, void* context) {
    auto* self = static_cast<FileOperation*>(context);
    // A download begins by telling the size that the item has by now.
    if (long long unknown = 0; now == 0) self->total_.compare_exchange_strong(unknown, total);
    if (now > 0) self->position_ = now;
  };
}

template <class Call>
AERROR FileOperation::Ask(Call call) {
  return CallProtocol(*protocol_, nullptr, call);
}

void FileOperation::SetFileData(FileRecord file) {
  file_ = std::move(file);
  handle_->kind = _FS_HANDLE::kRead;
  position_ = total_ = 0;
}

void FileOperation::CloseHandle() { handle_->SetClose(); }

AERROR FileOperation::DownloadFile(const std::string& local_path) {
  _FS_FILE_V2 item = *file_;
  return DownloadToFile(*protocol_, handle_, item, local_path, nullptr);
}

AERROR FileOperation::UploadFile(tsbr::Storage& storage, const std::string& local_path,
                                 const FileRecord& replaced) {
  handle_->kind = _FS_HANDLE::kWrite;
  total_ = UploadSourceSize(local_path).value_or(0);
  tsbr::PlacementOrder order{
      .path = local_path, .folder = file_->id, .name = get_file_name(local_path)};
  if (replaced) order.replaced = *replaced;
  _FS_FILE_V2 placed;
  return tsbr::Placement(storage, handle_, order).Run(&placed, nullptr);
}

AERROR FileOperation::RenameFile(const std::string& name, const std::string& folder_id) {
  if (file_->id.empty()) return AERROR::FAILED;
  _FS_FILE_V2 item = *file_;
  item.parent = folder_id;
  return tsbr::ServerFiles(*protocol_).Rename(item, name, nullptr);
}

AERROR FileOperation::MoveFile(const std::string& destination_id, const std::string& folder_id) {
  if (file_->id.empty()) return AERROR::FAILED;
  _FS_FILE_V2 item = *file_;
  item.parent = folder_id;
  item.attr |= kAttrMustBeNew;
  const auto move = IsFolder(item) ? &IProtocol_V2::MoveDir : &IProtocol_V2::Move;
  return Ask([&](char** msg) {
    return (*protocol_.*move)(file_->id.c_str(), destination_id.c_str(), &item, msg);
  });
}

AERROR FileOperation::CreateFolder(const std::string& name) {
  _FS_FILE_V2 folder;
  folder.name = name;
  folder.attr = kAttrFolder;
  folder.parent = file_->id;
  return Ask(
      [&](char** msg) { return protocol_->CreateDirectory(file_->id.c_str(), &folder, msg); });
}

AERROR FileOperation::DeleteFile(const std::string& folder_id) { return Delete(*file_, folder_id); }

AERROR FileOperation::Delete(_FS_FILE_V2 item, const std::string& folder_id) {
  if (item.id.empty()) return AERROR::FAILED;
  item.parent = folder_id;
  const auto as_file = [&](char** msg) { return protocol_->Delete(&item, msg); };
  const auto as_folder = [&](char** msg) { return protocol_->DeleteDirectory(&item, msg); };
  if (IsFolder(item) && item.ctx == kLinkContext) return Ask(as_file);
  const tsbr::ServerFiles server(*protocol_);
  if (!IsFolder(item)) return server.Delete(item);

  char* types = nullptr;
  if (const AERROR result = Ask([&](char**) { return protocol_->GetType(&types); })) return result;
  const bool shows_disk = FindProtocol(OrEmpty(types)).Is(ProtocolRow::kShowsDisk);
  // Not every server tells a link from a folder; to descend into one would empty its target.
  if (shows_disk) {
    if (Ask(as_file) == AERROR::SUCCESS) return AERROR::SUCCESS;
    if (const AERROR result = Ask(as_folder); result != AERROR::FAILED) return result;
  }
  if (shows_disk || QString(OrEmpty(types)).contains("s3")) {
    const std::optional<FileRecords> entries = ListFolder(*protocol_, item.id);
    if (!entries) return AERROR::FAILED;
    for (const FileRecord& entry : *entries) {
      if (const AERROR result = Delete(*entry, item.id)) return result;
    }
  }
  return server.Delete(item);
}

FSFileOperation::FSFileOperation(std::shared_ptr<IProtocol_V2> protocol, FileRecord file,
                                 QObject* receiver)
    : FileOperation(std::move(protocol), std::move(file)),
      receiver_(receiver),
      key_(QString::number(++last_transfer)) {}

void FSFileOperation::Report(const QString& format) const {
  const double position = position_, total = total_;
  if (position <= 0 || total <= 0) return;
  const double percent = position * 100 / total;
  const QString text = format.arg(QString::number(percent, 'f', 1), FormatSizeForFB(position),
                                  FormatSizeForFB(total));
  Post<FBEVENT_TRANSFER_STATUS>(receiver_, {key_, percent, text});
}
