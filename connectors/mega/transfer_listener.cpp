#include "connectors/mega/transfer_listener.h"

namespace MEGANZ {

int SynchronousDataTransferListener::Result() {
  wait();
  return getError()->getErrorCode();
}

void SynchronousDataTransferListener::Abandon() {
  const std::lock_guard lock(read_mutex_);
  read_ = nullptr;
}

void SynchronousDataTransferListener::onTransferUpdate(mega::MegaApi*,
                                                       mega::MegaTransfer* transfer) {
  bytes_ = transfer->getTransferredBytes();
  speed_ = transfer->getSpeed();
  const std::lock_guard lock(read_mutex_);
  if (read_) ReportProgress(read_->handle().get(), read_->length(), progress());
}

bool SynchronousDataTransferListener::onTransferData(mega::MegaApi*, mega::MegaTransfer*,
                                                     char* bytes, size_t count) {
  const std::lock_guard lock(read_mutex_);
  return read_ && read_->Write(bytes, count);
}

void ReportProgress(const _FS_HANDLE* handle, long long total,
                    SynchronousDataTransferListener::Progress progress) {
  if (!handle || !handle->progress) return;
  handle->progress(total, progress.bytes, static_cast<double>(progress.speed),
                   handle->progress_context);
}

}  // namespace MEGANZ
