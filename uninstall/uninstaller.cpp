// The sequence of the removal, and its steps outside the user's home folder.
#include "uninstall/uninstaller.h"

#include "common/text.h"
#include "uninstall/stop.h"

namespace uninstall {
namespace {

constexpr int kRoundsForStragglers = 3;
const std::string kMarkerFolder = "/Library/Application Support/com.orvel.tsfuse/Products";
const std::string kTsfuse = "/Library/Filesystems/tsfuse.fs";

}  // namespace

void uninstaller::Run() {
  if (euid == 0) {
    throw Stop(
        "Run this tool as the logged-in user, not as root. It asks for the administrator password "
        "when needed.");
  }
  if (!run.Run({"sudo", "-v"}).ok()) throw Stop("administrator password is required");
  uiExec = readUIExecutable();
  adoptOldInstallLog();
  appendInstallLog("시작 (" + p.App + ", 실행 파일 " + uiExec + ")");

  banner("Stop " + p.App);
  stopApplication();
  banner("Stop " + p.App + " services");
  stopServices();

  banner("Unmount " + p.App + " drives");
  unmountVolumes();
  std::string left;
  for (const std::string& path : mountPoints()) left += (left.empty() ? "" : ", ") + path;
  if (!left.empty()) {
    appendInstallLog("중단: 볼륨이 남아 있다");
    throw Stop("A " + p.App + " drive is still mounted at " + left +
               ". Eject it in Finder (or quit the app using it), then run this tool again.");
  }

  banner("Stop FinderSync");
  for (const std::string& identifier : finderSyncIdentifiers(p)) {
    run.Run({"pluginkit", "-e", "ignore", "-i", identifier});
  }
  removeLaunchItems();
  removeFirewallRules();
  banner("Force quit remaining processes");
  for (const std::string& path : processPaths(p, uiExec)) {
    waitExit(path, kRoundsForStragglers, /*force=*/true);
  }
  removeBundle();

  banner("Remove configuration files and logs");
  const std::vector<std::string> kept = home.empty() ? Command() : removeUserFiles();
  banner("Uninstall tsfuse when no application uses it");
  removeTsfuse();
  appendInstallLog("끝");

  // Last, where it is read.
  if (!kept.empty()) out << "\nSome of your files never reached their server. They are kept in:\n";
  for (const std::string& folder : kept) out << "    " << folder << "\n";
}

void uninstaller::banner(const std::string& title) {
  const std::string edge = "+" + std::string(title.size() + 2, '-') + "+\n";
  out << edge << "| " << title << " |\n" << edge;
}

std::string uninstaller::readUIExecutable() {
  const Outcome outcome =
      run.RunQuiet({"/usr/libexec/PlistBuddy", "-c", "Print :CFBundleExecutable",
                    p.path() + "/Contents/Info.plist"});
  const std::string name = Trimmed(outcome.output);
  return outcome.ok() && !name.empty() && name.find_first_of("/ ") == name.npos ? name : p.App;
}

void uninstaller::removeLaunchItems() {
  banner("Stop legacy services");
  const std::vector<std::string> agents = launchAgentFiles(p);
  for (const std::string& file : agents) {
    if (!file.ends_with(".launcher.plist")) run.RunQuiet({"launchctl", "unload", file});
  }
  for (const std::string& file : agents) run.Run(AsRoot({"rm", "-f", file}));

  banner("Stop system services");
  for (const std::string& file : launchDaemonFiles(p)) {
    run.RunQuiet(AsRoot({"launchctl", "unload", file}));
    run.Run(AsRoot({"rm", "-f", file}));
  }
  run.Run(AsRoot({"rm", "-f", "/Library/PrivilegedHelperTools/" + p.Label("mountpoint")}));
}

void uninstaller::removeFirewallRules() {
  banner("Remove firewall rules");
  for (const std::string& path : firewallRulesToRemove(p, uiExec)) {
    const Outcome outcome =
        run.RunQuiet(AsRoot({"/usr/libexec/ApplicationFirewall/socketfilterfw", "--remove", path}));
    appendInstallLog(firewallRemoveLogLine(path, outcome));
  }
}

void uninstaller::removeBundle() {
  const std::string extension = "PlugIns/" + p.App + "FSExtension.appex";
  for (const std::string& plug_in :
       Command{"PlugIns/" + p.App + "FinderSync.appex", "PlugIns/FinderSync.appex",
               "Helpers/" + p.App + "FSHost.app/Contents/" + extension, extension}) {
    run.Run({"pluginkit", "-r", p.path() + "/Contents/" + plug_in});
  }

  banner("Remove " + p.path() + " (requires administrator password)");
  run.Run(AsRoot({"rm", "-rf", p.path()}));
  run.Run(AsRoot(
      {"rm", "-f", p.IsTessara() ? "/usr/local/bin/ts3cmd" : "/usr/local/bin/ts3cmd_pavonix"}));
  run.Run(AsRoot({"rm", "-rf", "/Library/Caches/" + p.Label("upgrade")}));
  run.RunQuiet(AsRoot({"pkgutil", "--forget", p.Label("install.pkg")}));
  if (p.App != p.SDK) {
    run.RunQuiet(AsRoot({"pkgutil", "--forget", "com.orvel." + p.App + ".install.pkg"}));
  }
}

void uninstaller::removeTsfuse() {
  for (const std::string& marker : {p.FuseMark, p.FuseMarkAlias}) {
    run.Run(AsRoot({"rm", "-f", kMarkerFolder + "/" + marker}));
  }
  for (const Product& other : Products()) {
    if (other.App == p.App || !exists(other.path())) continue;
    out << "keep tsfuse: " << other.path() << " is still installed\n";
    return;
  }
  if (const std::string reason = otherTsfuseMarker(); !reason.empty()) {
    out << "keep tsfuse: " << reason << "\n";
  } else if (exists(kTsfuse)) {
    run.Run(AsRoot({"open", kTsfuse + "/Contents/Resources/uninstall_tsfuse.app"}));
  }
}

std::string uninstaller::otherTsfuseMarker() {
  const Listing markers = readDir(kMarkerFolder);
  if (markers.error == std::errc::no_such_file_or_directory) return "";
  if (markers.error) return "cannot read " + kMarkerFolder + ": " + markers.error.message();
  for (const std::string& name : markers.names) {
    if (name == p.FuseMark || name == p.FuseMarkAlias) continue;
    return "another product's marker " + kMarkerFolder + "/" + name + " remains";
  }
  return "";
}

}  // namespace uninstall
