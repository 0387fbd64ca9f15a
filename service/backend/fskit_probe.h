// What the system's extension registry says about the FSKit extension.
#pragma once

#include <string>

inline constexpr char kFSKitBundleId[] = "com.orvel.tessara.fsextension";

// Aligned so that std::atomic handles it as one word.
struct alignas(4) FSKitProbeResult {
  bool registered = false;  // The system lists the extension.
  bool enabled = false;     // The user has switched it on.
  bool known = false;       // The probe reached a verdict; else the other two mean nothing.
};

FSKitProbeResult FSKitProbe_Query(const std::string& bundle_id);
