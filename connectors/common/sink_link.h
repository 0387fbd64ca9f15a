#pragma once

#include <mutex>
#include <shared_mutex>

#include "common/host_interfaces.h"

// Stands between a connector's threads and the host's change sink, which may go before the
// connector does. Without a sink every report answers FAILED. Thread-safe.
class SinkLink final : public IFileChanges {
 public:
  // Waits for the reports that are under way: the sink that it replaces is not called afterwards.
  void Set(IFileChanges* sink) {
    const std::lock_guard lock(mutex_);
    sink_ = sink;
  }

  bool IsSet() const {
    const std::shared_lock lock(mutex_);
    return sink_ != nullptr;
  }

  AERROR Added(const char* parent_id, const _FS_FILE_V2* file) override {
    return Report(&IFileChanges::Added, parent_id, file);
  }
  AERROR Removed(const char* parent_id, const char* text, char separator, const char* id,
                 const char* name) override {
    return Report(&IFileChanges::Removed, parent_id, text, separator, id, name);
  }
  AERROR Changed(const char* id, const _FS_FILE_V2* file) override {
    return Report(&IFileChanges::Changed, id, file);
  }
  AERROR Refresh(const char* id) override { return Report(&IFileChanges::Refresh, id); }

 private:
  template <class Call, class... Args>
  AERROR Report(Call call, Args... args) {
    const std::shared_lock lock(mutex_);
    return sink_ ? (sink_->*call)(args...) : AERROR::FAILED;
  }

  mutable std::shared_mutex mutex_;
  IFileChanges* sink_ = nullptr;
};
