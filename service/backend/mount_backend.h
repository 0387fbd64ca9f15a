// Whether a new drive is mounted through FUSE or through the FSKit extension, or can't be mounted.
#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "service/backend/fskit_probe.h"

enum class MountBackend { kFuse = 0, kFSKit = 1, kUnavailable = 2 };
const char* MountBackendName(MountBackend backend);

// `setting` is [mount] backend of ts3svc.ini: "fskit", "fuse", or anything else for "auto".
MountBackend ResolveMountBackend(const std::string& setting, bool enabled, bool usable);

// What the user has to do before the extension works: "enable_extension", "not_registered", "none".
std::string MountRefusalOnboarding(const FSKitProbeResult& probe);

// Makes the choice and remembers it. Any thread; a probe holds up other choices, and nothing else.
class MountBackendChooser {
 public:
  // What the choice depends on. Each is asked anew when it is needed.
  struct Inputs {
    std::function<std::string()> setting;
    std::function<bool()> platform_supported;
    std::function<bool()> bundled;
    std::function<FSKitProbeResult()> probe;
  };

  // The one that asks this machine; it is never destroyed.
  static MountBackendChooser& Instance();
  explicit MountBackendChooser(Inputs inputs) : inputs_(std::move(inputs)) {}

  // Once it has been FSKit it stays FSKit. A `given` probe saves running one.
  MountBackend CurrentMountBackend(const FSKitProbeResult* given = nullptr);
  FSKitProbeResult LastMountBackendProbe() const { return last_probe_; }
  // The answer to "fskit_status", as JSON text.
  std::string CollectFSKitStatusJson();

 private:
  void WarnOnceAbout(const std::string& setting);

  const Inputs inputs_;
  std::atomic<FSKitProbeResult> last_probe_;
  std::mutex decision_mutex_;
  std::optional<MountBackend> decided_;
  std::optional<std::string> warned_setting_;
};
