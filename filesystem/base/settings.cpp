#include "filesystem/base/settings.h"

#include <algorithm>
#include <cstdlib>

#include "common/json_object.h"
#include "common/log.h"
#include "platform/profile.h"

namespace {

constexpr char kSection[] = "FILESYSTEM";
constexpr int kDefaultWorkers = 4;
// The workers occupy threads of the meta queue, which listings and deletes need as well.
constexpr int kMaxWorkers = 8;

struct Setting {
  unsigned long long _FS_SETTINGS::*member;
  const char* ini_key;
  const char* json_pointer;
  int fallback;
  const char* log_name;
  bool never_zero = false;  // Who reads it gets the fallback instead.
};

using S = _FS_SETTINGS;
constexpr bool kNeverZero = true;
constexpr Setting kSettings[] = {
    {&S::fstimeout, "op_timeout", "/fs/timeout", 20'000, "fs_timeout"},
    {&S::fetchasync, "fetch_list_async", "/fs/fetch/async", 120'000, "fetch_async_interval"},
    {&S::fetchsync, "fetch_list_sync", "/fs/fetch/sync", 5'000, "fetch_sync_interval"},
    {&S::readtimeout, "read_timeout", "/fs/read/timeout", 10'000, "read_timeout"},
    {&S::writetimeout, "write_timeout", "/fs/write/timeout", 10'000, "write_timeout"},
    {&S::timeout_reset, "timeout_reset", "/fs/reset", 10'000, "fs_timeout_reset_interval"},
    {&S::upload_drain_timeout, "upload_drain_timeout", "/fs/upload_drain_timeout",
     kDefaultUploadDrainTimeoutMs, "upload_drain_timeout", kNeverZero},
    {&S::upload_retry_count, "upload_retry_count", "/fs/upload_retry_count", 0,
     "upload_retry_count"},
    {&S::upload_retry_backoff, "upload_retry_backoff", "/fs/upload_retry_backoff", 5'000,
     "upload_retry_backoff", kNeverZero},
    {&S::upload_cancel_timeout, "upload_cancel_timeout", "/fs/upload_cancel_timeout", 30'000,
     "upload_cancel_timeout"},
    {&S::realtime_buffer_limit, "realtime_buffer_limit", "/fs/realtime_buffer_limit", 64 << 20,
     "realtime_buffer_limit"},
    {&S::realtime_tee_cache, "realtime_tee_cache", "/fs/realtime_tee_cache", 1,
     "realtime_tee_cache"},
    {&S::samepar_settle_cap, "samepar_settle_cap", "/fs/samepar_settle_cap", 240'000,
     "samepar_settle_cap", kNeverZero},
    {&S::fileinfo_interval, "fetch_file_info", "/fs/fileinfo", 3'000, "fileinfo_interval"},
    {&S::changes_interval, "detect_changes", "/fs/changes", 20'000, "changes_interval"},
    {&S::quota_interval, "fetch_quota", "/fs/quota", 5'000, "quota_interval"},
    {&S::callback_interval, "upload_callback", "/fs/callback", 300, "callback_interval"},
};

int ReadWorkerCount(const std::string& ini_path) {
  const int wanted =
      GetPrivateProfileInt(kSection, "simultaneous_background_upload", kDefaultWorkers, ini_path);
  return std::clamp(wanted, 1, kMaxWorkers);
}

// The leading digits. A negative number wraps at 32 bits as it does in the ini file: a time of
// nearly 2^64 would overflow the deadline that it is added to.
unsigned long long ToNumber(const std::string& text) {
  const long long number = std::atoll(text.c_str());
  return number < 0 ? static_cast<unsigned>(number) : number;
}

}  // namespace

Config::Config(const std::string& ini_path, int default_upload_retry_count)
    : worker_count_(ReadWorkerCount(ini_path)) {
  for (const Setting& setting : kSettings) {
    const int fallback =
        setting.member == &S::upload_retry_count ? default_upload_retry_count : setting.fallback;
    settings_.*setting.member =
        static_cast<unsigned>(GetPrivateProfileInt(kSection, setting.ini_key, fallback, ini_path));
  }
  Log(settings_);
}

_FS_SETTINGS Config::Get() const {
  std::lock_guard lock(mutex_);
  _FS_SETTINGS settings = settings_;
  for (const Setting& setting : kSettings) {
    unsigned long long& value = settings.*setting.member;
    if (value == 0 && setting.never_zero) value = setting.fallback;
  }
  return settings;
}

AERROR Config::Parse(const std::string& json) {
  if (json.empty()) return AERROR::SUCCESS;
  std::lock_guard lock(mutex_);
  _FS_SETTINGS replaced = settings_;
  try {
    const JsonObject values(json);
    for (const Setting& setting : kSettings) {
      if (!values.HasObject(setting.json_pointer)) continue;
      replaced.*setting.member = ToNumber(values.GetObject(setting.json_pointer));
    }
  } catch (AERROR) {
    return AERROR::JSON_PARSE_FAILED;
  }
  settings_ = replaced;
  Log(settings_);
  return AERROR::SUCCESS;
}

void Config::Log(const _FS_SETTINGS& settings) const {
  TS_LOG(DEBUG, kLogFileSystem, "Filesystem configuration :");
  TS_LOG(DEBUG, kLogFileSystem, "    job_thread: %d", worker_count_);
  for (const Setting& setting : kSettings) {
    TS_LOG(DEBUG, kLogFileSystem, "    %s: %llu", setting.log_name, settings.*setting.member);
  }
}
