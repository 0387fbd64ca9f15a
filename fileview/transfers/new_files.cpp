#include "fileview/transfers/new_files.h"

AERROR NewFiles::Send(IProtocol_V2& protocol, const FileOperation& transfer,
                      const std::string& name, const std::function<AERROR()>& send) {
  turns_.Wait();
  AERROR result = Check(protocol, transfer, name);
  if (result == AERROR::SUCCESS) result = send();
  turns_.Post();
  return result;
}

AERROR NewFiles::Check(IProtocol_V2& protocol, const FileOperation& transfer,
                       const std::string& name) {
  const std::lock_guard lock(mutex_);
  // Those that still wait when all are cancelled must not ask a silent server one after another.
  if (transfer.IsCancelled()) return AERROR::INVALID_HANDLE;
  if (Clock::now() - listed_ >= age_) {
    std::optional<FileRecords> present = ListFolder(protocol, folder_id_);
    if (!present) return AERROR::FAILED;
    present_ = std::move(*present);
    listed_ = Clock::now();
  }
  return IsNameTaken(protocol, present_, name) ? AERROR::ALREADY_EXISTS : AERROR::SUCCESS;
}
