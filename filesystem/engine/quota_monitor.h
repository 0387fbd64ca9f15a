// Watches how full a drive's storage is, and warns when it runs low.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <thread>
#include <vector>

#include "common/aerror.h"
#include "common/stop_signal.h"

struct IFileSystemInternal;
struct IProtocol_V2;

// Bytes, summed over the connectors before the first that failed.
struct Quota {
  unsigned long long Free() const { return used < total ? total - used : 0; }

  AERROR result = AERROR::SUCCESS;
  unsigned long long total = 0;
  unsigned long long used = 0;
};

std::vector<std::shared_ptr<IProtocol_V2>> ConnectorsOf(IFileSystemInternal& file_system);
Quota AskQuota(const std::vector<std::shared_ptr<IProtocol_V2>>& connectors);
bool ShouldNotifyLowQuota(unsigned long long total, unsigned long long used);

// Asks on a thread of its own and sends InsufficientQuota at every pass that finds little room.
class QuotaMonitor {
 public:
  static constexpr std::chrono::seconds kPeriod{10};

  explicit QuotaMonitor(IFileSystemInternal& file_system) : file_system_(file_system) {}
  ~QuotaMonitor() { Join(); }

  void Start(std::chrono::milliseconds period = kPeriod);
  // Sends no further event. Doesn't wait: a silent server may be holding the thread.
  void Stop() { stop_.Stop(); }
  void Join();

 private:
  void Check();

  IFileSystemInternal& file_system_;
  StopSignal stop_;
  std::thread thread_;
};
