// Watches how full a drive's storage is, and warns when it runs low, or refuses the sign-in.
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <thread>

#include "common/aerror.h"

struct IFileSystemInternal;

// Bytes, summed over the connectors before the first that failed.
struct Quota {
  unsigned long long Free() const { return used < total ? total - used : 0; }

  AERROR result = AERROR::SUCCESS;
  unsigned long long total = 0;
  unsigned long long used = 0;
};

bool ShouldNotifyLowQuota(unsigned long long total, unsigned long long used);

// Only its own thread asks the server. Every ten seconds that sends InsufficientQuota, as long as
// there is little room, and Error for the drive itself, as long as its sign-in is refused.
// Thread-safe.
class QuotaMonitor {
 public:
  explicit QuotaMonitor(IFileSystemInternal& file_system) : file_system_(file_system) {}
  ~QuotaMonitor() { Join(); }

  // A second call does nothing.
  void Start();
  // Sends no further event. Doesn't wait: a silent server may be holding the thread.
  void Stop();
  void Join();

  // The figures of this moment or, when the server is slow, the last ones: programs ask in passing,
  // as `find` does, and must get on with what is cached. Only the very first are waited for.
  Quota Current();

 private:
  using Clock = std::chrono::steady_clock;

  void Run();
  Quota Ask() const;
  void TellIfSignedOut() const;
  void WarnIfLow(const Quota& quota) const;

  IFileSystemInternal& file_system_;
  std::mutex mutex_;
  std::condition_variable changed_;
  std::optional<Quota> last_;
  std::optional<Clock::time_point> asking_since_;
  bool wanted_ = false;
  bool stopped_ = false;
  unsigned long long answers_ = 0;
  std::thread thread_;
};
