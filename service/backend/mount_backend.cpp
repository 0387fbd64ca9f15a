#include "service/backend/mount_backend.h"

#include <utility>

#include "common/json_of.h"
#include "common/log.h"
#include "common/text.h"
#include "service/backend/fskit_installation.h"
#include "service/settings.h"

namespace {

constexpr char kAuto[] = "auto", kFSKit[] = "fskit", kFuse[] = "fuse";

std::string NormalizeBackendSetting(const std::string& setting) {
  return AsciiLower(Trimmed(setting));
}

bool BackendSettingFollowsProbe(const std::string& setting) {
  const std::string word = NormalizeBackendSetting(setting);
  return word != kFSKit && word != kFuse;
}

std::string ReadMountBackendSetting() { return ReadServiceSetting("mount", "backend", kAuto); }

}  // namespace

const char* MountBackendName(MountBackend backend) {
  if (backend == MountBackend::kUnavailable) return "unavailable";
  return backend == MountBackend::kFSKit ? kFSKit : kFuse;
}

MountBackend ResolveMountBackend(const std::string& setting, bool enabled, bool usable) {
  const std::string word = NormalizeBackendSetting(setting);
  if (word == kFSKit) return MountBackend::kFSKit;
  if (word == kFuse || !usable) return MountBackend::kFuse;
  return enabled ? MountBackend::kFSKit : MountBackend::kUnavailable;
}

std::string MountRefusalOnboarding(const FSKitProbeResult& probe) {
  if (!probe.known) return "none";
  if (!probe.registered) return "not_registered";
  return probe.enabled ? "none" : "enable_extension";
}

MountBackendChooser& MountBackendChooser::Instance() {
  static auto* const instance = new MountBackendChooser({
      .setting = ReadMountBackendSetting,
      .platform_supported = [] { return FSKitPlatformSupported(); },
      .bundled = FSKitExtensionBundled,
      .probe = [] { return FSKitProbe_Query(kFSKitBundleId); },
  });
  return *instance;
}

MountBackend MountBackendChooser::CurrentMountBackend(const FSKitProbeResult* given) {
  const std::lock_guard lock(decision_mutex_);
  const std::string setting = inputs_.setting();
  WarnOnceAbout(setting);
  if (decided_ == MountBackend::kFSKit) return *decided_;

  const bool usable = inputs_.platform_supported() && inputs_.bundled();
  bool enabled = false;
  if (usable && BackendSettingFollowsProbe(setting)) {
    const FSKitProbeResult probe = given ? *given : inputs_.probe();
    last_probe_ = probe;
    if (!probe.known) {
      const MountBackend for_now = decided_.value_or(ResolveMountBackend(setting, true, true));
      TS_LOG(MESSAGE, kLogService,
             "mount backend: probe indeterminate -- using %s for now, asking again next time "
             "(ini [mount] backend=%s, usable=%d)",
             MountBackendName(for_now), setting.c_str(), usable);
      return for_now;
    }
    enabled = probe.enabled;
  }
  const MountBackend backend = ResolveMountBackend(setting, enabled, usable);
  if (decided_ != backend) {
    TS_LOG(MESSAGE, kLogService, "mount backend: %s (ini [mount] backend=%s, probe=%d, usable=%d)",
           MountBackendName(backend), setting.c_str(), enabled, usable);
  }
  decided_ = backend;
  return backend;
}

void MountBackendChooser::WarnOnceAbout(const std::string& setting) {
  const std::string word = NormalizeBackendSetting(setting);
  if (word == kAuto || !BackendSettingFollowsProbe(word)) return warned_setting_.reset();
  if (std::exchange(warned_setting_, word) == word) return;
  TS_LOG(WARNING, kLogService,
         "mount backend: ini [mount] backend=%s is not auto, fskit or fuse -- treating it as auto",
         setting.c_str());
}

std::string MountBackendChooser::CollectFSKitStatusJson() {
  const bool platform = inputs_.platform_supported();
  const bool bundled = inputs_.bundled();
  const FSKitProbeResult probe = inputs_.probe();
  const char* effective = MountBackendName(CurrentMountBackend(&probe));
  TS_LOG(DEBUG, kLogService,
         "fskit_status: platform=%d bundled=%d registered=%d enabled=%d effective=%s", platform,
         bundled, probe.registered, probe.enabled, effective);
  return JsonOf({{"platform_supported", platform},
                 {"bundled", bundled},
                 {"registered", probe.registered},
                 {"enabled", probe.enabled},
                 {"probe_known", probe.known},
                 {"configured", NormalizeBackendSetting(inputs_.setting())},
                 {"onboarding", platform && bundled ? MountRefusalOnboarding(probe) : "none"},
                 {"effective", effective}})
      .ToText();
}
