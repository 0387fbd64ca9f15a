#include "cache/quota_watch.h"

#include <utility>

#include "common/log.h"
#include "common/places.h"
#include "common/range_set.h"
#include "platform/disk.h"
#include "platform/profile.h"

namespace cache {
namespace {

constexpr std::chrono::seconds kPeriod{60};
constexpr int kDefaultLowDiskGib = 10;
constexpr long long kGiB = 1024 * kMiB;

}  // namespace

QuotaWatch::QuotaWatch(Space& space, std::string folder)
    : space_(space), folder_(std::move(folder)), thread_(&QuotaWatch::Run, this) {}

void QuotaWatch::SetSink(std::shared_ptr<IFSEvent> sink, std::string volume_name) {
  {
    std::lock_guard lock(mutex_);
    sink_.swap(sink);
    volume_name_ = std::move(volume_name);
  }
  Wake();
}

void QuotaWatch::Wake() {
  std::lock_guard lock(mutex_);
  woken_ = true;
  changed_.notify_one();
}

void QuotaWatch::Stop() {
  {
    std::lock_guard lock(mutex_);
    stopped_ = true;
  }
  SetSink(nullptr, {});
  if (thread_.joinable()) thread_.join();
}

void QuotaWatch::Run() {
  for (;;) {
    std::unique_lock lock(mutex_);
    changed_.wait_for(lock, kPeriod, [this] { return std::exchange(woken_, false); });
    if (stopped_) return;
    const std::shared_ptr<IFSEvent> sink = sink_;
    const std::string volume_name = volume_name_;
    lock.unlock();

    space_.Trim();
    if (!sink) continue;
    ReportLimit(*sink, volume_name);
    ReportDisk(*sink);
  }
}

void QuotaWatch::ReportLimit(IFSEvent& sink, const std::string& volume_name) {
  const unsigned crossings = space_.crossings();
  if (std::exchange(reported_crossings_, crossings) == crossings) return;
  TS_LOG(MESSAGE, kLogCache, "The cache of %s has reached its limit", volume_name.c_str());
  sink.ExceededCacheTotalSize(volume_name.c_str());
}

void QuotaWatch::ReportDisk(IFSEvent& sink) {
  const auto disk = platform::GetDiskSpace(folder_);
  if (!disk) return;
  const int free_gib = static_cast<int>(disk->available / kGiB);
  const int low_gib =
      GetPrivateProfileInt("CACHE", "notify_cache_path_size", kDefaultLowDiskGib, GetTsfsIniPath());
  const bool low = low_gib > 0 && free_gib <= low_gib;
  if (std::exchange(disk_was_low_, low) || !low) return;
  TS_LOG(WARNING, kLogCache, "Only %d GiB are free for %s", free_gib, folder_.c_str());
  sink.InsufficientCacheDrive(folder_.c_str(), free_gib);
}

}  // namespace cache
