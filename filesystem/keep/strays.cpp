#include "filesystem/keep/strays.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <filesystem>

#include "common/path.h"
#include "filesystem/keep/keep_store.h"
#include "platform/disk.h"
#include "platform/mounts.h"

namespace tskeep {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view kVolumesFolder = "/Volumes/";

// Whether it lies in the keep folder now.
bool KeepFile(const std::string& path, const std::string& inside, const std::stop_token& stop) {
  // What its program has yet to write would be lost. The next mount keeps it.
  if (platform::IsOpenSomewhere(path)) return false;
  std::error_code error;
  const auto size = static_cast<long long>(fs::file_size(path, error));
  if (error) return false;
  Request request = {inside, size, /*new_file=*/true, path};
  request.source_is_final = true;
  request.reader = [&](const std::string& target) { return CopyFile(path, size, target, stop); };
  const Outcome outcome = Keep(request);
  return outcome.in_journal && !outcome.copy.empty();
}

bool KeepLink(const std::string& path, const std::string& inside) {
  std::error_code error;
  Request request = {.path = inside, .new_file = true};
  request.link_target = fs::read_symlink(path, error);
  if (error) return false;
  const Outcome outcome = Keep(request);
  return outcome.in_journal && !outcome.copy.empty();
}

// What can't be kept stays, and so do the folders above it.
void EmptyFolder(const std::string& folder, const std::string& inside,
                 const std::stop_token& stop) {
  std::error_code error;
  for (const fs::directory_entry& entry : fs::directory_iterator(folder, error)) {
    if (stop.stop_requested()) return;
    const std::string path = entry.path(), name = inside + "/" + get_file_name(path);
    const fs::file_type type = entry.symlink_status(error).type();
    if (type == fs::file_type::directory) {
      EmptyFolder(path, name, stop);
    } else if (!(type == fs::file_type::symlink && KeepLink(path, name)) &&
               !(type == fs::file_type::regular && KeepFile(path, name, stop))) {
      continue;
    }
    fs::remove(path, error);
  }
}

}  // namespace

platform::UniqueFd OpenBareFolder(const std::string& mount_point) {
  if (!mount_point.starts_with(kVolumesFolder) ||
      !IsPlainName(mount_point.substr(kVolumesFolder.size())) || platform::IsMounted(mount_point)) {
    return {};
  }
  return platform::UniqueFd(
      open(mount_point.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

void KeepStrays(const platform::UniqueFd& bare_folder, const std::stop_token& stop) {
  struct stat status;
  if (!bare_folder || !IsConfigured() || fstat(bare_folder.get(), &status) != 0) return;
  // Below a volume it takes no changes.
  static_cast<void>(fchmod(bare_folder.get(), status.st_mode | S_IWUSR));
  // By its path one would get into the volume.
  EmptyFolder("/proc/self/fd/" + std::to_string(bare_folder.get()), "", stop);
  static_cast<void>(fchmod(bare_folder.get(), status.st_mode));
}

}  // namespace tskeep
