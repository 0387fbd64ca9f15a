// The timing and size settings of one drive: from tsfs.ini, replaceable by JSON.
#pragma once

#include <mutex>
#include <string>

#include "common/aerror.h"

// Milliseconds unless said otherwise.
struct _FS_SETTINGS {
  unsigned long long fstimeout = 0;      // Kept and logged only.
  unsigned long long fetchasync = 0;     // Age that starts a background listing.
  unsigned long long fetchsync = 0;      // The same with FF_NO_DELAYED_LISTING.
  unsigned long long readtimeout = 0;    // For each 512 KiB of a read, while nothing comes.
  unsigned long long writetimeout = 0;   // Kept and logged only: the cache is on a local disk.
  unsigned long long timeout_reset = 0;  // Kept and logged only.
  // Budget of a request's waits for earlier changes. Uploads give way sooner (UploadWaitBudget).
  unsigned long long upload_drain_timeout = 0;
  unsigned long long upload_retry_count = 0;     // A count.
  unsigned long long upload_retry_backoff = 0;   // First pause before a retry.
  unsigned long long upload_cancel_timeout = 0;  // Wait for a cancelled upload; 0: no limit.
  unsigned long long realtime_buffer_limit = 0;  // Bytes.
  unsigned long long realtime_tee_cache = 0;     // A flag.
  unsigned long long samepar_settle_cap = 0;     // The same for uploads below a folder that moves.
  unsigned long long fileinfo_interval = 0;      // Age at which an open asks for the item again.
  unsigned long long changes_interval = 0;       // Kept and logged only.
  unsigned long long quota_interval = 0;         // Kept and logged only.
  unsigned long long callback_interval = 0;      // Least gap between two progress events.
};

inline constexpr unsigned long long kDefaultUploadDrainTimeoutMs = 120'000;

struct IFSConfig {
  virtual _FS_SETTINGS GetConfig() = 0;

 protected:
  ~IFSConfig() = default;
};

// The settings of one drive. Thread-safe; readers get copies, where no 0 stands for a default.
class Config {
 public:
  // Reads the section FILESYSTEM of the file; what it lacks has its default.
  Config(const std::string& ini_path, int default_upload_retry_count);

  _FS_SETTINGS Get() const;
  // How many nodes may upload at once. Only the ini file sets it.
  int worker_count() const { return worker_count_; }

  // Replaces the settings that `json` names: all of them or, with JSON_PARSE_FAILED, none.
  AERROR Parse(const std::string& json);

 private:
  void Log(const _FS_SETTINGS& settings) const;

  const int worker_count_;
  mutable std::mutex mutex_;
  _FS_SETTINGS settings_;
};
