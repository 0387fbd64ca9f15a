// What the system's extension registry says about the FSKit extension.
#pragma once

#include <optional>
#include <string>

inline constexpr char kFSKitBundleId[] = "com.orvel.tessara.fsextension";

// Aligned so that std::atomic handles it as one word.
struct alignas(4) FSKitProbeResult {
  bool registered = false;  // The system lists the extension.
  bool enabled = false;     // The user has switched it on.
  bool known = false;       // The probe reached a verdict; else the other two mean nothing.
};

// What the registry tool's listing says; always a verdict.
FSKitProbeResult ParsePluginkitOutput(const std::string& output, const std::string& bundle_id);
// The word of the system's FSKit client, when it has one, counts for more than the listing.
FSKitProbeResult MergeFSKitProbe(FSKitProbeResult listing, std::optional<bool> client_enabled);

// Asks both, which may take some seconds. Once in the life of the process it registers an extension
// that the application brings along and the system doesn't know. Any thread.
FSKitProbeResult FSKitProbe_Query(const std::string& bundle_id);
