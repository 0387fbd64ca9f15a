#include "filesystem/engine/quota_monitor.h"

#include "common/fs_event.h"
#include "common/learned_features.h"
#include "common/log.h"
#include "common/protocol_call.h"
#include "filesystem/base/file_system_internal.h"
#include "filesystem/base/interruptible_wait.h"

namespace {

constexpr std::chrono::seconds kPeriod{10};
constexpr std::chrono::milliseconds kPatience{500};

constexpr unsigned long long kGiB = 1ULL << 30;
constexpr unsigned long long kLargeStorage = 1024 * kGiB;
constexpr unsigned long long kLowOnLargeStorage = 50 * kGiB;
constexpr unsigned long long kLowOnSmallStorage = 5 * kGiB;
constexpr unsigned long long kLowShare = 10;  // A tenth.

}  // namespace

bool ShouldNotifyLowQuota(unsigned long long total, unsigned long long used) {
  const unsigned long long free = Quota{.total = total, .used = used}.Free();
  if (total >= kLargeStorage) return free <= kLowOnLargeStorage;
  return total != 0 && free <= kLowOnSmallStorage && free * kLowShare <= total;
}

void QuotaMonitor::Start() {
  std::lock_guard lock(mutex_);
  if (!stopped_ && !thread_.joinable()) thread_ = std::thread(&QuotaMonitor::Run, this);
}

void QuotaMonitor::Stop() {
  std::lock_guard lock(mutex_);
  stopped_ = true;
  changed_.notify_all();
}

void QuotaMonitor::Join() {
  Stop();
  if (thread_.joinable()) thread_.join();
}

Quota QuotaMonitor::Current() {
  std::unique_lock lock(mutex_);
  if (stopped_ || !thread_.joinable()) return {};
  if (last_ && asking_since_ && Clock::now() - *asking_since_ > kPatience) return *last_;

  wanted_ = !asking_since_;
  changed_.notify_all();
  WaitInterruptibly(changed_, lock, last_ ? kPatience : kNoTimeLimit,
                    [this, known = answers_] { return stopped_ || answers_ != known; });
  return last_.value_or(Quota{.result = AERROR::CANCEL});
}

void QuotaMonitor::Run() {
  Clock::time_point next_warning = Clock::now();
  std::unique_lock lock(mutex_);
  while (!stopped_) {
    wanted_ = false;
    asking_since_ = Clock::now();
    lock.unlock();
    const Quota quota = Ask();
    lock.lock();
    last_ = quota;
    asking_since_.reset();
    ++answers_;
    changed_.notify_all();

    if (!stopped_ && Clock::now() >= next_warning) {
      lock.unlock();
      TellIfSignedOut();
      WarnIfLow(quota);
      lock.lock();
      next_warning = Clock::now() + kPeriod;
    }
    changed_.wait_until(lock, next_warning, [this] { return stopped_ || wanted_; });
  }
}

Quota QuotaMonitor::Ask() const {
  Quota sum;
  std::shared_ptr<IProtocol_V2> connector;
  for (int i = 0; file_system_.GetProtocol(i, connector) == AERROR::SUCCESS; ++i) {
    unsigned long long total = 0, used = 0;
    sum.result = CallProtocol(*connector, nullptr,
                              [&](char**) { return connector->GetQuota(&total, &used); });
    if (sum.result != AERROR::SUCCESS) break;
    sum.total += total;
    sum.used += used;
  }
  return sum;
}

void QuotaMonitor::TellIfSignedOut() const {
  const std::shared_ptr<IFSEvent> sink = file_system_.GetFSEvent();
  std::shared_ptr<IProtocol_V2> connector;
  for (int i = 0; sink && file_system_.GetProtocol(i, connector) == AERROR::SUCCESS; ++i) {
    if (!(connector->GetFeature() & kFeatureSignInRefused)) continue;
    sink->Error(FS_EVENT::kReadDir, AERROR::AUTH_FAILED, file_system_.GetMountPoint().c_str(),
                file_system_.GetVolumeLabel().c_str(), nullptr);
  }
}

void QuotaMonitor::WarnIfLow(const Quota& quota) const {
  const std::shared_ptr<IFSEvent> sink = file_system_.GetFSEvent();
  const std::string volume = file_system_.GetVolumeLabel();
  const bool warn =
      sink && quota.result == AERROR::SUCCESS && ShouldNotifyLowQuota(quota.total, quota.used);
  TS_LOG(DEBUG, kLogFileSystem,
         "RunQuotaMonitor: vol=%s quota=%llu used=%llu free=%llu err=%s has_event=%d "
         "should_notify=%d",
         volume.c_str(), quota.total, quota.used, quota.Free(), GetAERRORA(quota.result),
         sink != nullptr, warn);
  if (!warn) return;
  TS_LOG(DEBUG, kLogFileSystem,
         "RunQuotaMonitor: send insufficient_quota event (vol=%s quota=%llu used=%llu free=%llu)",
         volume.c_str(), quota.total, quota.used, quota.Free());
  sink->InsufficientQuota(volume.c_str(), quota.total, quota.used);
}
