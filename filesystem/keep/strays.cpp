#include "filesystem/keep/strays.h"

#include <sys/stat.h>

#include <filesystem>

#include "common/path.h"
#include "filesystem/keep/keep_store.h"
#include "platform/disk.h"
#include "platform/own_folder.h"

namespace tskeep {
namespace {

namespace fs = std::filesystem;

// Whether it lies in the keep folder now.
bool KeepFile(const std::string& path, const std::string& inside, const std::stop_token& stop) {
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

// What can't be kept stays, and so do the folders above it. False when a program still writes.
bool EmptyFolder(const platform::UniqueFd& folder, const std::string& inside,
                 const std::stop_token& stop) {
  bool finished = true;
  std::error_code error;
  // By its path one would get into the volume.
  for (const fs::directory_entry& entry : fs::directory_iterator(platform::PathOf(folder), error)) {
    if (stop.stop_requested()) break;
    const std::string path = entry.path(), name = inside + "/" + get_file_name(path);
    const fs::file_type type = entry.symlink_status(error).type();
    if (type == fs::file_type::directory) {
      const platform::UniqueFd inner = platform::OpenOwnOrRootsFolder(path);
      if (inner) finished &= EmptyFolder(inner, name, stop);
    } else if (type == fs::file_type::regular && platform::IsOpenSomewhere(path)) {
      finished = false;  // What is still to be written would be lost.
      continue;
    } else if (!(type == fs::file_type::symlink && KeepLink(path, name)) &&
               !(type == fs::file_type::regular && KeepFile(path, name, stop))) {
      continue;
    }
    fs::remove(path, error);
  }
  return finished;
}

}  // namespace

bool KeepStrays(const platform::UniqueFd& bare_folder, const std::stop_token& stop) {
  struct stat status;
  if (!bare_folder || !IsConfigured() || fstat(bare_folder.get(), &status) != 0) return true;
  // Below a volume it takes no changes.
  static_cast<void>(fchmod(bare_folder.get(), status.st_mode | S_IWUSR));
  const bool finished = EmptyFolder(bare_folder, "", stop);
  static_cast<void>(fchmod(bare_folder.get(), status.st_mode));
  return finished;
}

}  // namespace tskeep
