// What the product has in the user's home folder. Files that no server has are left there.
#include <algorithm>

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

// The cache folder of the agent's settings; empty when they name none.
std::string ChosenCacheFolder(const std::string& agent_settings) {
  constexpr std::string_view kKey = "cache_path=";
  for (const std::string& line : tokenize(agent_settings, '\n', Trimmed)) {
    if (!line.starts_with(kKey)) continue;
    const std::string value = line.substr(kKey.size());
    return value.starts_with('"') ? value.substr(1, value.size() - 2) : value;
  }
  return "";
}

}  // namespace

std::vector<std::string> uninstaller::removeUserFiles() {
  const std::string settings = home + "/Library/Application Support/" + p.SDK;
  std::vector<std::string> kept = unsentFolders(settings);
  if (const std::string recovered = settings + "/" + kRecovered; holdsFiles(recovered)) {
    kept.insert(kept.begin(), recovered);
    for (const std::string& name : readDir(settings).names) {
      if (name != kRecovered) removeUserDir(settings + "/" + name);
    }
  } else {
    removeUserDir(settings);
  }
  removeUserDir(home + "/Library/Logs/" + p.SDK);
  removeLaunchAtLoginPlists();
  removePreferences();
  removeUserDir(home + "/Library/Caches/com.orvel." + p.App);
  if (const std::string data = fsExtensionDataDir(home, p.FSExtID); !data.empty()) {
    removeUserDir(data);
  }
  return kept;
}

// What can't be listed counts: it is a file, a link, or a folder of which nothing is known.
bool uninstaller::holdsFiles(const std::string& path) {
  const Listing listing = readDir(path);
  if (listing.error) return listing.error != std::errc::no_such_file_or_directory;
  return std::ranges::any_of(
      listing.names, [&](const std::string& name) { return holdsFiles(path + "/" + name); });
}

// A killed drive leaves its unsent files in the cache, for a next mount that won't come now.
std::vector<std::string> uninstaller::unsentFolders(const std::string& settings_folder) {
  std::vector<std::string> caches = {home + "/." + p.SDK + "/_cache_"}, found;
  const std::string chosen =
      ChosenCacheFolder(readFile(settings_folder + "/tsagent.conf").value_or(""));
  if (!chosen.empty() && chosen != caches.front()) caches.push_back(chosen);
  for (const std::string& cache : caches) {
    for (const std::string& drive : readDir(cache + "/.").names) {  // Also behind a link.
      const std::string unsent = cache + "/" + drive + "/unsent";
      if (!readDir(unsent).names.empty()) found.push_back(unsent);
    }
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
