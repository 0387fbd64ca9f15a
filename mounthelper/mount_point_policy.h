// Which names a user may ask the helper for.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace MountPointPolicy {

enum class Rejection { kEmpty, kTooLong, kBadCharacter, kWrongUser };
const char* RejectionName(Rejection rejection);

// Nothing for a valid name: one folder name that ends in "_" and the caller's login name.
std::optional<Rejection> Validate(std::string_view name, const std::string& caller_user);

}  // namespace MountPointPolicy

// A helper that is installed as "com.orvel.<product>.mountpoint" serves under that name.
std::string MachServiceName(const std::string& executable_path);
