#include "platform/mounts.h"

#include <fcntl.h>
#include <sys/mount.h>
#include <sys/statfs.h>

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "platform/process.h"
#include "platform/unique_fd.h"

namespace platform {
namespace {

// The kernel writes blanks, tabs, line feeds and backslashes as "\" and three octal digits.
std::string Unescape(const std::string& field) {
  std::string text;
  for (size_t i = 0; i < field.size(); ++i) {
    if (field[i] == '\\' && i + 3 < field.size()) {
      text += static_cast<char>(strtol(field.substr(i + 1, 3).c_str(), nullptr, 8));
      i += 3;
    } else {
      text += field[i];
    }
  }
  return text;
}

// "36 35 0:52 / /Volumes/Work rw shared:1 - fuse.tessara Source rw,user_id=0"
MountEntry ParseLine(const std::string& line) {
  std::istringstream fields(line);
  std::string skipped, device, path, type, source, options;
  fields >> skipped >> skipped >> device >> skipped >> path;
  while (fields >> skipped && skipped != "-") {
  }
  fields >> type >> source >> options;
  constexpr std::string_view kFuse = "fuse.", kOwner = ",user_id=";
  const size_t owner = options.find(kOwner);
  return {.path = Unescape(path),
          .source = Unescape(source),
          .type = type.starts_with(kFuse) ? type.substr(kFuse.size()) : type,
          .is_fuse = type == "fuse" || type.starts_with(kFuse),
          .device_minor = atoi(device.c_str() + device.find(':') + 1),
          .fuse_owner = owner == options.npos
                            ? 0
                            : static_cast<uid_t>(atol(&options[owner + kOwner.size()]))};
}

// The path as the table has it, found without touching its last component.
std::string TablePath(const std::string& given) {
  std::filesystem::path path = std::filesystem::path(given).lexically_normal();
  if (!path.has_filename()) path = path.parent_path();
  std::error_code error;
  const auto folder = std::filesystem::canonical(path.parent_path(), error);
  return error || !path.has_filename() ? path : folder / path.filename();
}

int UnmountAsUser(const std::string& path, bool force) {
  const ToolResult tool =
      RunTool("fusermount", {force ? "-uz" : "-u", "--", path}, std::chrono::seconds(10));
  if (tool.status == 0) return 0;
  if (!IsMounted(path)) return 0;  // Its own process was quicker.
  return tool.output.find("busy") != std::string::npos ? EBUSY : EPERM;
}

}  // namespace

std::vector<MountEntry> MountTable() {
  std::vector<MountEntry> table;
  std::ifstream file("/proc/self/mountinfo");
  for (std::string line; getline(file, line);) table.push_back(ParseLine(line));
  return table;
}

std::optional<MountEntry> FindMount(const std::string& path) {
  const std::string wanted = TablePath(path);
  std::optional<MountEntry> found;
  for (MountEntry& entry : MountTable()) {
    if (entry.path == wanted) found = std::move(entry);
  }
  return found;
}

bool IsDead(const std::string& path) {
  // Unlike stat, statfs is never answered from the kernel's cache.
  struct statfs volume;
  return statfs(path.c_str(), &volume) != 0 && (errno == ENOTCONN || errno == ECONNABORTED);
}

int Unmount(const std::string& path, bool force) {
  // MNT_FORCE alone fails the waiting requests but answers EBUSY while a file is open.
  if (umount2(path.c_str(), UMOUNT_NOFOLLOW | (force ? MNT_FORCE | MNT_DETACH : 0)) == 0) return 0;
  if (errno != EPERM) return errno;
  const auto volume = FindMount(path);
  if (!volume) return EINVAL;
  // The abort comes first: once the volume has gone, its number may be another one's. Where it is
  // refused, the detached volume ends with its last open file.
  if (force) static_cast<void>(AbortFuseConnection(*volume));
  return UnmountAsUser(path, force);
}

int AbortFuseConnection(const MountEntry& volume) {
  if (!volume.is_fuse) return EINVAL;
  const std::string path =
      "/sys/fs/fuse/connections/" + std::to_string(volume.device_minor) + "/abort";
  const UniqueFd file(open(path.c_str(), O_WRONLY | O_CLOEXEC));
  return file && write(file.get(), "1", 1) == 1 ? 0 : errno;
}

}  // namespace platform
