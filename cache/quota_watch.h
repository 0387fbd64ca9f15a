#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "cache/space.h"
#include "common/fs_event.h"

namespace cache {

// The thread that trims a cache in the background and tells the user, once for each crossing, that
// the cache is at its limit or its disk nearly full.
class QuotaWatch {
 public:
  QuotaWatch(Space& space, std::string folder);
  ~QuotaWatch() { Stop(); }

  void SetSink(std::shared_ptr<IFSEvent> sink, std::string volume_name);
  void Wake();
  void Stop();  // Afterwards the sink is neither called nor held.

 private:
  void Run();
  void ReportLimit(IFSEvent& sink, const std::string& volume_name);
  void ReportDisk(IFSEvent& sink);

  Space& space_;
  const std::string folder_;

  unsigned reported_crossings_ = 0;
  bool disk_was_low_ = false;

  std::mutex mutex_;
  std::condition_variable changed_;
  std::shared_ptr<IFSEvent> sink_;
  std::string volume_name_;
  bool woken_ = false;
  bool stopped_ = false;

  std::thread thread_;
};

}  // namespace cache
