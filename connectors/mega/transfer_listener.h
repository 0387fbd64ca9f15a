#pragma once

#include <megaapi.h>

#include <atomic>
#include <chrono>
#include <mutex>

#include "common/http/download_context.h"
#include "common/stop_signal.h"

namespace MEGANZ {

// Follows one transfer of the SDK for the thread that waits for it. For a read it also hands the
// bytes on, and reports the progress, on the SDK's thread.
class SynchronousDataTransferListener final : public mega::SynchronousTransferListener {
 public:
  struct Progress {
    long long bytes = 0;
    long long speed = 0;
    bool operator==(const Progress&) const = default;
  };

  // `read` is null for an upload.
  explicit SynchronousDataTransferListener(_RAWRITECTX* read = nullptr) : read_(read) {}

  bool FinishesWithin(std::chrono::milliseconds time) const { return finished_.WaitFor(time); }
  // Waits for the end, after which the object may go, and gives the SDK's error code. Call it once.
  int Result();
  Progress progress() const { return {bytes_, speed_}; }

  // The read context is not touched after this has returned; the next bytes stop the transfer.
  void Abandon();

  void onTransferUpdate(mega::MegaApi* api, mega::MegaTransfer* transfer) override;
  bool onTransferData(mega::MegaApi* api, mega::MegaTransfer* transfer, char* bytes,
                      size_t count) override;
  void doOnTransferFinish(mega::MegaApi*, mega::MegaTransfer*, mega::MegaError*) override {
    finished_.Stop();
  }

 private:
  std::mutex read_mutex_;
  _RAWRITECTX* read_;
  std::atomic<long long> bytes_ = 0;
  std::atomic<long long> speed_ = 0;
  StopSignal finished_;
};

// Tells the handle's progress callback, if there is one.
void ReportProgress(const _FS_HANDLE* handle, long long total,
                    SynchronousDataTransferListener::Progress progress);

}  // namespace MEGANZ
