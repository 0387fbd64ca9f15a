#include "common/local_transfer.h"

#include <atomic>
#include <system_error>

#include "common/local_file_io.h"
#include "common/protocol_call.h"
#include "common/protocol_table.h"
#include "common/text.h"

namespace {

AERROR CannotOpen(std::string* message) {
  if (message) *message = "cannot open local file";
  return AERROR::FILE_OPEN_FAILED;
}

AERROR HasChanged(std::string* message) {
  if (message) *message = "the file changed during the transfer";
  return AERROR::FILE_READ_FAILED;
}

// Somebody may have saved over it, or still be filling it: then the bytes are of two versions, or
// end too early. Failing to ask proves neither.
bool DiffersNow(IProtocol_V2& protocol, const _FS_FILE_V2& item) {
  _FS_FILE_V2 now = item;
  const AERROR result = CallProtocol(protocol, nullptr, [&](char** msg) {
    return protocol.GetFileInfo(item.id.c_str(), &now, msg);
  });
  return result == AERROR::SUCCESS && (now.size != item.size || now.mtime != item.mtime);
}

AERROR Fetch(IProtocol_V2& protocol, const std::shared_ptr<_FS_HANDLE>& handle, _FS_FILE_V2& item,
             LocalFileIo& file, std::string* message) {
  const std::string id = item.id;
  AERROR result = CallProtocol(
      protocol, message, [&](char** msg) { return protocol.GetFileInfo(id.c_str(), &item, msg); });
  if (result != AERROR::SUCCESS) return result;
  if ((item.attr & kAttrFolder) || item.size < 0) return AERROR::FILE_READ_FAILED;

  handle->context = item.ctx;
  if (handle->progress) handle->progress(item.size, 0, 0, handle->progress_context);
  result = CallProtocol(protocol, message, [&](char** msg) {
    return protocol.Read(id.c_str(), 0, item.size, handle, &file, msg);
  });
  // FTP refuses to read nothing.
  if (item.size == 0 && result == AERROR::FILE_READ_FAILED) result = AERROR::SUCCESS;
  if (result == AERROR::SUCCESS && file.received() < item.size) return AERROR::FILE_READ_FAILED;
  return result == AERROR::SUCCESS && DiffersNow(protocol, item) ? HasChanged(message) : result;
}

// FTP and SFTP write under the real name from the first byte on, and tell it by setting the id.
void RemoveStump(IProtocol_V2& protocol, _FS_FILE_V2& item) {
  const AERROR result = CallProtocol(protocol, nullptr, [&](char** msg) {
    char* type = nullptr;
    const bool in_place = protocol.GetType(&type) == AERROR::SUCCESS &&
                          FindProtocol(OrEmpty(type)).Is(ProtocolRow::kWritesInPlace);
    return in_place && !item.id.empty() ? protocol.Delete(&item, msg) : AERROR::SUCCESS;
  });
  if (result == AERROR::SUCCESS) item.id.clear();
}

// The file, with a last question before its end.
class ConfirmedSource final : public ICacheIO {
 public:
  ConfirmedSource(LocalFileIo& file, const UploadRules& rules) : file_(file), rules_(rules) {}

  AERROR Read(_READDATA* request) override {
    const AERROR result = file_.Read(request);
    if (result != AERROR::SUCCESS || !rules_.confirm) return result;
    if (request->offset + request->done < file_.size()) return result;
    refusal_ = rules_.confirm(file_, request->offset);
    return refusal_ == AERROR::SUCCESS ? result : AERROR::FILE_READ_FAILED;
  }
  AERROR Write(_WRITEDATA*) override { return AERROR::NOT_SUPPORTED; }

  AERROR refusal() const { return refusal_; }

 private:
  LocalFileIo& file_;
  const UploadRules& rules_;
  std::atomic<AERROR> refusal_ = AERROR::SUCCESS;
};

}  // namespace

AERROR DownloadToFile(IProtocol_V2& protocol, const std::shared_ptr<_FS_HANDLE>& handle,
                      _FS_FILE_V2& item, const std::string& path, std::string* message) {
  LocalFileIo file;
  if (!file.OpenForWriting(path)) return CannotOpen(message);
  file.BindHandle(handle);
  const AERROR result = Fetch(protocol, handle, item, file, message);
  const bool closed = file.Close();
  if (!handle->IsOpened()) return AERROR::INVALID_HANDLE;
  if (const int error = file.write_error()) {
    if (message) *message = std::generic_category().message(error);
    return AERROR::FILE_WRITE_FAILED;
  }
  return result == AERROR::SUCCESS && !closed ? AERROR::FILE_WRITE_FAILED : result;
}

AERROR UploadFromFile(IProtocol_V2& protocol, const std::shared_ptr<_FS_HANDLE>& handle,
                      const std::string& parent, _FS_FILE_V2& item, const std::string& path,
                      std::string* message, const UploadRules& rules) {
  LocalFileIo file;
  if (!file.OpenForReading(path)) return CannotOpen(message);
  file.BindHandle(handle);
  item.size = file.size();
  const bool is_new = item.id.empty();
  ConfirmedSource source(file, rules);
  const AERROR result = CallProtocol(protocol, message, [&](char** msg) {
    return protocol.Upload(parent.c_str(), handle, &source, &item, rules.flag, msg);
  });
  if (result == AERROR::SUCCESS) return result;
  if (is_new) RemoveStump(protocol, item);
  if (!handle->IsOpened()) return AERROR::INVALID_HANDLE;
  if (const AERROR refusal = source.refusal()) return refusal;
  return file.HasChanged() ? HasChanged(message) : result;
}

std::optional<long long> UploadSourceSize(const std::string& path) {
  LocalFileIo file;
  if (!file.OpenForReading(path)) return std::nullopt;
  return file.size();
}
