#include "mounthelper/mount_point_policy.h"

#include <algorithm>

#include "common/path.h"
#include "platform/helper_channel.h"

namespace MountPointPolicy {
namespace {

constexpr size_t kLongestName = 255;

bool IsControl(unsigned char byte) { return byte < ' ' || byte == '\x7f'; }

}  // namespace

const char* RejectionName(Rejection rejection) {
  constexpr const char* kNames[] = {"empty", "tooLong", "badCharacter", "wrongUser"};
  return kNames[static_cast<int>(rejection)];
}

std::optional<Rejection> Validate(std::string_view name, const std::string& caller_user) {
  if (name.empty()) return Rejection::kEmpty;
  if (name.size() > kLongestName) return Rejection::kTooLong;
  if (!IsPlainName(name) || std::ranges::any_of(name, IsControl)) return Rejection::kBadCharacter;
  const std::string suffix = "_" + caller_user;
  if (caller_user.empty() || name.size() <= suffix.size() || !name.ends_with(suffix)) {
    return Rejection::kWrongUser;
  }
  return std::nullopt;
}

}  // namespace MountPointPolicy

std::string MachServiceName(const std::string& executable_path) {
  constexpr std::string_view kHead = "com.orvel.", kTail = ".mountpoint";
  const std::string name = get_file_name(executable_path);
  const bool fits =
      name.starts_with(kHead) && name.ends_with(kTail) && name.size() > kHead.size() + kTail.size();
  return fits ? name : platform::kMountPointHelperName;
}
