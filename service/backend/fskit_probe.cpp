#include "service/backend/fskit_probe.h"

#include <atomic>
#include <cctype>

#include "common/log.h"
#include "common/text.h"
#include "platform/fs_client.h"
#include "platform/process.h"
#include "platform/system_values.h"
#include "service/backend/fskit_installation.h"

namespace {

using namespace std::chrono_literals;
using platform::Tool;

constexpr auto kToolLimit = 5s;
constexpr auto kFSClientLimit = 1500ms;

bool IsSpace(unsigned char character) { return std::isspace(character); }

// Not as a part of a longer identifier; a version in brackets may follow.
bool NamesBundle(const std::string& line, const std::string& bundle_id) {
  for (size_t at = line.find(bundle_id); at != line.npos; at = line.find(bundle_id, at + 1)) {
    const size_t end = at + bundle_id.size();
    if ((at == 0 || IsSpace(line[at - 1])) &&
        (end == line.size() || line[end] == '(' || IsSpace(line[end]))) {
      return true;
    }
  }
  return false;
}

platform::ToolResult Run(Tool tool, const std::vector<std::string>& arguments) {
  // A complaint must not pass for a listing without the extension.
  return platform::RunTool(platform::ToolPath(tool), arguments, kToolLimit, {},
                           platform::Streams::kOutputOnly);
}

FSKitProbeResult ProbeOnce(const std::string& bundle_id) {
  const platform::ToolResult listing = Run(Tool::kPluginkit, {"-m", "-i", bundle_id});
  const bool listed = listing.status == 0 || !listing.output.empty();
  return MergeFSKitProbe(
      listed ? ParsePluginkitOutput(listing.output, bundle_id) : FSKitProbeResult(),
      platform::QueryFSClient(bundle_id, kFSClientLimit));
}

// The system finds an extension inside a helper application only when it is told of it. False when
// there is none, or it has been tried before.
bool SelfRegister() {
  static std::atomic<bool> attempted;
  const std::string extension =
      FSKitNestedAppexIn(FSKitAppRootFromExecutable(platform::ExecutablePath()));
  if (extension.empty() || attempted.exchange(true)) return false;
  const std::string host = extension.substr(0, extension.rfind("/Contents/PlugIns/"));
  const int host_status = Run(Tool::kLsregister, {"-f", host}).status;
  TS_LOG(MESSAGE, kLogService, "fskit self-register: lsregister -f rc=%d (tessara3#1276)",
         host_status);
  const int extension_status = Run(Tool::kPluginkit, {"-a", extension}).status;
  TS_LOG(MESSAGE, kLogService, "fskit self-register: pluginkit -a rc=%d (tessara3#1276)",
         extension_status);
  return true;
}

}  // namespace

FSKitProbeResult ParsePluginkitOutput(const std::string& output, const std::string& bundle_id) {
  for (const std::string& line : tokenize(output, '\n')) {
    if (!NamesBundle(line, bundle_id)) continue;
    return {.registered = true, .enabled = Trimmed(line).starts_with('+'), .known = true};
  }
  return {.known = true};
}

FSKitProbeResult MergeFSKitProbe(FSKitProbeResult listing, std::optional<bool> client_enabled) {
  if (client_enabled) {
    if (*client_enabled != listing.enabled) {
      TS_LOG(MESSAGE, kLogService,
             "fskit probe: FSClient enabled=%d overrides pluginkit enabled=%d", *client_enabled,
             listing.enabled);
    }
    return {.registered = true, .enabled = *client_enabled, .known = true};
  }
  if (listing.known) {
    TS_LOG(MESSAGE, kLogService,
           "fskit probe: FSClient did not list the module -- using pluginkit (registered=%d "
           "enabled=%d)",
           listing.registered, listing.enabled);
  } else {
    TS_LOG(MESSAGE, kLogService,
           "fskit probe: indeterminate -- pluginkit failed and FSClient did not list the module");
  }
  return listing;
}

FSKitProbeResult FSKitProbe_Query(const std::string& bundle_id) {
  const FSKitProbeResult probe = ProbeOnce(bundle_id);
  const bool is_missing = probe.known && !probe.registered && FSKitPlatformSupported();
  return is_missing && SelfRegister() ? ProbeOnce(bundle_id) : probe;
}
