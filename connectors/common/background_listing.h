#pragma once

#include <atomic>
#include <functional>
#include <future>
#include <list>
#include <mutex>
#include <string>

#include "connectors/common/sink_link.h"

// Lists large folders without making the host wait: each listing runs on a thread of its own, and
// its records reach the change sink as additions. Thread-safe.
class BackgroundListing {
 public:
  using List = std::function<AERROR(IFileList& records)>;

  ~BackgroundListing() { Join(); }

  // Give it every key of Connector::OnOption: it knows "async_filelist", and
  // "disable_async_filelist", which wins over every later wish.
  void OnOption(const std::string& key, const std::string& value);
  void Enable(bool on) { enabled_ = on && !forbidden_; }
  bool enabled() const { return enabled_; }
  // May be null. Listings that still run report to the new sink, if any.
  void SetSink(IFileChanges* sink) { sink_.Set(sink); }

  // When enabled and given a change sink, starts `list` (which must own what it captures) and
  // answers SUCCESS at once. Otherwise `list` runs here, into `records`, and gives the result.
  AERROR Run(const std::string& folder, IFileList* records, List list);

  // Waits for the running listings. Make the connector's requests end first.
  void Join();

 private:
  std::atomic<bool> enabled_ = false;
  std::atomic<bool> forbidden_ = false;
  SinkLink sink_;
  std::mutex mutex_;
  std::list<std::future<void>> running_;
};
