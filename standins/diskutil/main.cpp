// Ejects a volume as macOS does it: whoever watches the volume hears of it first.
//
//   tsdiskutil unmount [force] MOUNT-POINT
#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <vector>

#include "platform/mounts.h"
#include "platform/system.h"
#include "platform/volume_events.h"

int main(int argc, char** argv) {
  const std::vector<std::string> words(argv + 1, argv + argc);
  const bool force = words.size() == 3 && words[1] == "force";
  if ((words.size() != 2 && !force) || words.front() != "unmount" || words.back().empty()) {
    std::cerr << "usage: tsdiskutil unmount [force] MOUNT-POINT\n";
    return EXIT_FAILURE;
  }
  const std::string mount_point = std::filesystem::absolute(words.back());
  platform::AnnounceUnmount(mount_point);
  if (const int error = platform::Unmount(mount_point, force)) {
    std::cerr << "Unmount failed for " << mount_point << ": " << platform::ErrorText(error) << "\n";
    return EXIT_FAILURE;
  }
  return EXIT_SUCCESS;
}
