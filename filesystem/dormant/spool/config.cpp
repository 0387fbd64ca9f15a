#include "filesystem/dormant/spool/config.h"

#include <atomic>
#include <mutex>

#include "common/crypto.h"
#include "common/log.h"
#include "platform/system.h"

namespace tsspool {
namespace {

struct Settings {
  std::string dir;
  std::string volume_key;
  long long cap_bytes = 0;
  int ahead_limit = kDefaultAheadLimit;

  bool operator==(const Settings&) const = default;
};

std::atomic<bool> g_configured = false;
std::mutex g_lock;
Settings g_settings;
std::string g_session;

template <class T>
T Locked(const T& value) {
  std::lock_guard lock(g_lock);
  return value;
}

}  // namespace

bool Configure(const std::string& dir, const std::string& volume_key, long long cap_bytes,
               int ahead_limit) {
  const Settings wanted{dir, volume_key, cap_bytes, ahead_limit};
  std::lock_guard lock(g_lock);
  if (g_configured) {
    if (wanted == g_settings) return true;
    TS_LOG(ERROR, kLogCache,
           "SPOOL-RECONFIGURE-REJECTED existing=[dir=%s volume_key=%s cap=%lld] rejected=[dir=%s "
           "volume_key=%s cap=%lld] -- one-process-per-mount assumption broken; keeping the first "
           "configuration",
           g_settings.dir.c_str(), g_settings.volume_key.c_str(), g_settings.cap_bytes, dir.c_str(),
           volume_key.c_str(), cap_bytes);
    return false;
  }
  g_settings = wanted;
  g_session = NewUUID();
  g_configured = true;
  const std::string boot = platform::BootId();
  TS_LOG_AT(boot.empty() ? LOGLEVEL::ERROR : LOGLEVEL::MESSAGE, kLogCache,
            "SPOOL-BOOT-ID id=%s dir=%s (tessara3#1340)",
            boot.empty() ? "<unreadable>" : boot.c_str(), dir.c_str());
  return true;
}

bool IsConfigured() { return g_configured; }
std::string ConfiguredDir() { return Locked(g_settings.dir); }
std::string ConfiguredVolumeKey() { return Locked(g_settings.volume_key); }
long long ConfiguredCapBytes() { return Locked(g_settings.cap_bytes); }
int ConfiguredAheadLimit() { return Locked(g_settings.ahead_limit); }
std::string SessionId() { return Locked(g_session); }

}  // namespace tsspool
