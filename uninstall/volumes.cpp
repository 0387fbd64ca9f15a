// The volumes that are still there when the service has ended.
#include <algorithm>
#include <regex>

#include "common/text.h"
#include "uninstall/uninstaller.h"

namespace uninstall {
namespace {

constexpr int kLooks = 20;
constexpr std::chrono::milliseconds kPauseBetweenLooks{500};

}  // namespace

std::vector<std::string> tsfsMountPoints(const std::string& mount_output, const std::string& sdk) {
  const std::regex volume(R"(^[^ ]+ on (.*) \((tsfs|pvxfs|tessara),)");
  std::vector<std::string> paths;
  for (const std::string& line : tokenize(mount_output, '\n')) {
    std::smatch match;
    if (!std::regex_search(line, match, volume)) continue;
    // An FSKit volume's source is a file in its product's folder; a FUSE volume's type names it.
    const bool ours =
        match[2] == "tessara" ? sdk == "Tessara3" : line.find("/" + sdk + "/fskit/") != line.npos;
    if (ours) paths.push_back(match[1]);
  }
  return paths;
}

std::vector<std::string> uninstaller::mountPoints() {
  const Outcome table = run.Run({"mount"});
  return tsfsMountPoints(table.ok() ? table.output : "", p.SDK);
}

bool uninstaller::stillMounted(const std::string& mount_point) {
  return std::ranges::count(mountPoints(), mount_point) > 0;
}

void uninstaller::unmountVolumes() {
  for (const std::string& path : mountPoints()) {
    out << "unmount FSKit volume: " << path << "\n";
    run.Run({"umount", path});
    for (int look = 0; look < kLooks && stillMounted(path); ++look) sleep(kPauseBetweenLooks);
    if (stillMounted(path)) {
      out << "force unmount FSKit volume: " << path << "\n";
      if (!run.Run({"umount", "-f", path}).ok()) run.Run({"diskutil", "unmount", "force", path});
    }
    if (stillMounted(path)) out << "WARNING: FSKit volume is still mounted: " << path << "\n";
  }
}

}  // namespace uninstall
