// FSKit volumes outlive the service. A volume is ours when its source is one of our drive
// configuration files, so the next start can find those that were left.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/mounts.h"

// "Work" for "/Volumes/Work"; nothing for a path that does not lie directly in /Volumes.
std::optional<std::string> MountPointBasename(const std::string& mount_point);

// The path that a mount source names; the system may report it as a "file://" address.
std::string DecodeMountSource(std::string_view source);

// Whether the volume is an FSKit volume that was mounted from that configuration file.
bool IsMountedFrom(const platform::MountEntry& volume, const std::string& config_path);

// The mount points of the FSKit volumes whose configuration files lie in `config_folder`.
std::vector<std::string> StaleFSKitMountsToUnmount(const std::vector<platform::MountEntry>& table,
                                                   const std::string& config_folder);

// Removes the configuration files, volumes and mount points of an earlier run. Call it before there
// is a session. What fails is logged and left.
void CleanupStaleFSKitMounts();
