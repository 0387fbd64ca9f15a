// Extended attributes of a volume's root, as large as macOS allows them. Linux carries half as much
// in one, so a longer value travels in two. The functions answer 0 or an errno, follow links, and
// block while the volume is stuck.
#pragma once

#include <cerrno>
#include <string>
#include <string_view>

namespace platform {

inline constexpr size_t kLongestVolumeAttr = 131072;
inline constexpr int kNoSuchAttr = ENODATA;

int SetVolumeAttr(const std::string& path, const std::string& name, std::string_view value);
// ERANGE for a value that is too long.
int GetVolumeAttr(const std::string& path, const std::string& name, std::string& value);
int RemoveVolumeAttr(const std::string& path, const std::string& name);

// For the file system at the other end. An attribute of exactly kAttrPartSize bytes is continued in
// the one whose name has the suffix; that one is written before it and read after it.
inline constexpr size_t kAttrPartSize = kLongestVolumeAttr / 2;
inline constexpr char kAttrRestSuffix[] = "~1";

}  // namespace platform
