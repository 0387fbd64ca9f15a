// What the product has in the user's home folder. Files that no server has are left there.
#include <algorithm>

#include "common/path.h"
#include "common/text.h"
#include "uninstall/property_list.h"
#include "uninstall/uninstaller.h"

namespace uninstall {
namespace {

constexpr char kRecovered[] = "Recovered";
// The applications of both products use it.
constexpr char kSharedLoginLabel[] = "com.orvel.Tessara3.launchatlogin";

std::string LaunchAgentFile(const std::string& home, const std::string& label) {
  return home + "/Library/LaunchAgents/" + label + ".plist";
}

}  // namespace

std::vector<std::string> uninstaller::removeUserFiles() {
  const std::string settings = home + "/Library/Application Support/" + p.SDK;
  std::vector<std::string> kept = unsentFolders(settings);
  if (const std::string recovered = settings + "/" + kRecovered; holdsFiles(recovered)) {
    kept.insert(kept.begin(), recovered);
  }
  removeAllBut(settings, kept);
  removeAllBut(home + "/Library/Logs/" + p.SDK, kept);
  removeLaunchAtLoginPlists();
  removePreferences();
  removeAllBut(home + "/Library/Caches/com.orvel." + p.App, kept);
  if (const std::string data = fsExtensionDataDir(home, p.FSExtID); !data.empty()) {
    removeUserDir(data);
  }
  return kept;
}

// The user may have put the cache anywhere, also into one of our own folders.
void uninstaller::removeAllBut(const std::string& folder, const std::vector<std::string>& kept) {
  const auto holds_kept = [&](const std::string& path) {
    return std::ranges::any_of(
        kept, [&](const std::string& own) { return PathBelow(path, own).has_value(); });
  };
  if (!holds_kept(folder)) return removeUserDir(folder);
  for (const std::string& name : readDir(folder).names) {
    if (const std::string path = folder + "/" + name; !holds_kept(path)) removeUserDir(path);
  }
}

// What can't be listed counts: it is a file, a link, or a folder of which nothing is known.
bool uninstaller::holdsFiles(const std::string& path) {
  const Listing listing = readDir(path);
  if (listing.error) return listing.error != std::errc::no_such_file_or_directory;
  return std::ranges::any_of(
      listing.names, [&](const std::string& name) { return holdsFiles(path + "/" + name); });
}

// A next mount, which won't come now, would have seen to them.
std::vector<std::string> uninstaller::unsentFolders(const std::string& settings_folder) {
  std::vector<std::string> caches = {home + "/." + p.SDK + "/_cache_"}, found;
  // There the drives note each cache folder that may still hold some.
  for (const std::string& root : tokenize(readFile(settings_folder + "/cache_roots").value_or(""),
                                          '\n', remove_tail_slashes)) {
    if (!root.empty() && !std::ranges::count(caches, root)) caches.push_back(root);
  }
  // A killed drive leaves its unsent files in the cache.
  for (const std::string& cache : caches) {
    for (const std::string& drive : readDir(cache + "/.").names) {  // Also behind a link.
      const std::string unsent = cache + "/" + drive + "/unsent";
      if (!readDir(unsent).names.empty()) found.push_back(unsent);
    }
  }
  // Where a drive was off, a program has saved into the folder itself.
  for (const std::string& name : readDir("/Volumes").names) {
    const std::string path = "/Volumes/" + name;
    if (name.ends_with("_" + user) && isOwnFolder(path) && holdsFiles(path)) found.push_back(path);
  }
  return found;
}

void uninstaller::removeUserDir(const std::string& path) {
  if (removeAll(path) && !run.Run(AsRoot({"rm", "-rf", path})).ok()) {
    out << "WARNING: could not remove " << path << "\n";
  }
}

void uninstaller::removePreferences() {
  const std::vector<std::string> domains = preferenceDomains(p);
  for (const std::string& domain : domains) run.RunQuiet({"defaults", "delete", domain});
  for (const std::string& domain : domains) {
    removeUserDir(home + "/Library/Preferences/" + domain + ".plist");
  }
  for (const std::string& domain : domains) {
    const Outcome cached = run.RunQuiet({"defaults", "read", domain});
    if (!cached.ok() || Trimmed(cached.output).empty()) continue;
    out << "settings of " << domain << " are still cached -- restarting cfprefsd\n";
    run.RunQuiet({"killall", "cfprefsd"});
    return;
  }
}

void uninstaller::removeLaunchAtLogin(const std::string& label) {
  run.RunQuiet({"launchctl", "bootout", "gui/" + std::to_string(uid) + "/" + label});
  removeUserDir(LaunchAgentFile(home, label));
}

void uninstaller::removeLaunchAtLoginPlists() {
  const std::string shared = LaunchAgentFile(home, kSharedLoginLabel);
  if (p.SDK != "Tessara3") {
    removeLaunchAtLogin(p.Label("launchatlogin"));
    if (pointsUnderApp(shared, p.App)) removeLaunchAtLogin(kSharedLoginLabel);
    return;
  }
  for (const Product& sibling : Products()) {
    if (sibling.App != p.App && pointsUnderApp(shared, sibling.App)) return;
  }
  removeLaunchAtLogin(kSharedLoginLabel);
}

bool uninstaller::pointsUnderApp(const std::string& property_list, const std::string& app) {
  const auto program = programArgumentsFirst(readFile(property_list).value_or(""));
  return program && AsciiLower(*program).starts_with(AsciiLower("/Applications/" + app + ".app/"));
}

std::string fsExtensionDataDir(const std::string& home, const std::string& extension_id) {
  return home.empty() || extension_id.empty()
             ? ""
             : home + "/Library/Containers/" + extension_id + "/Data";
}

}  // namespace uninstall
