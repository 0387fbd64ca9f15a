#include "uninstall/debian_runner.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "common/files.h"
#include "common/path.h"
#include "common/text.h"
#include "platform/mounts.h"
#include "uninstall/files.h"
#include "uninstall/property_list.h"

namespace uninstall {
namespace {

constexpr char kAgents[] = "/Library/LaunchAgents", kDaemons[] = "/Library/LaunchDaemons";
constexpr char kUserUnits[] = "/etc/systemd/user/", kSystemUnits[] = "/etc/systemd/system/";
constexpr char kSessions[] = "/run/user/";

// Debian has programs of some of these names, which do something else.
constexpr std::string_view kAbsentTools[] = {
    "defaults", "killall",   "open",
    "pkgutil",  "pluginkit", "/usr/libexec/ApplicationFirewall/socketfilterfw"};

Outcome Absent() { return {.error = "not on this system"}; }

Outcome OutcomeOf(std::error_code error) { return {.error = error ? error.message() : ""}; }

Command After(size_t words, const Command& command) {
  return {command.begin() + std::min(words, command.size()), command.end()};
}

// "/Library/LaunchAgents/<label>.plist"
std::string LabelOf(const std::string& file) {
  const std::string name = get_file_name(file);
  return name.substr(0, name.rfind(".plist"));
}

// That user controls the process: he could type into our terminal, where root's commands run, or
// stop the process for good.
constexpr char kApart[] = R"(exec < /dev/null > /dev/null 2>&1
exec timeout --kill-after=5 30 sudo -u "#$0" env XDG_RUNTIME_DIR="/run/user/$0" "$@")";

Command InSessionOf(const std::string& uid) {
  return AsRoot({"setsid", "--wait", "sh", "-c", kApart, uid});
}

Outcome ListUsers() {
  Outcome users;
  for (const std::string& uid : readDirNames(kSessions).names) users.output += "user " + uid + "\n";
  return users;
}

// A line end in a name must not begin another volume's line.
std::string Shown(std::string text, std::string_view also = {}) {
  for (const char c : "\r\n" + std::string(also)) {
    replace_all(text, {&c, 1}, string_format("\\%03o", c));
  }
  return text;
}

Outcome ListVolumes() {
  Outcome table;
  for (const platform::MountEntry& volume : platform::MountTable()) {
    if (!volume.is_fuse) continue;
    table.output += Shown(volume.source, " ") + " on " + Shown(volume.path) + " (" +
                    Shown(volume.type, " (") + ", local)\n";
  }
  return table;
}

Outcome UnmountVolume(const std::string& shown_path, bool force) {
  for (const platform::MountEntry& volume : platform::MountTable()) {
    if (Shown(volume.path) != shown_path) continue;
    return OutcomeOf({platform::Unmount(volume.path, force), std::generic_category()});
  }
  return {.error = "not mounted"};
}

// PlistBuddy -c "Print :KEY" FILE
Outcome PrintProperty(const Command& command) {
  const std::string& request = command.at(2);
  const auto value =
      StringOfKey(ReadWholeFile(command.at(3)).value_or(""), request.substr(request.find(':') + 1));
  return value ? Outcome{*value + "\n"} : Outcome{.error = "there is no such entry"};
}

}  // namespace

Outcome DebianRunner::Translate(const Command& as, const Command& command, bool quiet) {
  const std::string& tool = command.at(0);
  // "-v" insists on a password also where none is needed, and perhaps none is set.
  if (command == Command{"sudo", "-v"}) return Execute(as, AsRoot({"true"}), quiet);
  if (tool == "sudo" && !command.at(1).starts_with('-')) {
    return Translate({"sudo"}, After(1, command), quiet);
  }
  if (tool == "launchctl") return Launchctl(as, command, quiet);
  if (tool == "rm") return Remove(as, command, quiet);
  if (tool == "dscl") return ListUsers();
  if (tool == "mount") return ListVolumes();
  if (tool == "umount" || tool == "diskutil") {
    return UnmountVolume(command.back(), /*force=*/command.size() > 2);
  }
  if (tool == "/usr/libexec/PlistBuddy") return PrintProperty(command);
  if (tool == "defaults" && command.at(1) == "delete") return RemovePreferences(command.at(2));
  return std::ranges::count(kAbsentTools, tool) ? Absent() : Execute(as, command, quiet);
}

Outcome DebianRunner::Execute(const Command& as, const Command& command, bool quiet) {
  return quiet ? programs_.RunQuiet(Joined(as, command)) : programs_.Run(Joined(as, command));
}

Outcome DebianRunner::Launchctl(const Command& as, const Command& command, bool quiet) {
  const std::string &verb = command.at(1), &subject = command.at(2);
  if (verb == "unload") return Unload(as, subject);
  if (verb == "bootout") return RemoveAutostartEntry(get_file_name(subject));
  // launchctl asuser UID sudo -u #UID COMMAND...
  if (verb == "asuser") return Translate(InSessionOf(subject), After(6, command), quiet);
  return verb == "print" && pathExists(kSessions + get_file_name(subject)) ? Outcome() : Absent();
}

// The signals are for programs that no systemd runs.
Outcome DebianRunner::Unload(const Command& as, const std::string& file) {
  const std::string label = LabelOf(file);
  if (label == product_.Label("mountpoint")) {
    Execute(as, {"systemctl", "stop", label + ".socket", label + ".service"}, /*quiet=*/true);
    return Execute(as, {"pkill", "-f", ProcessPattern("/Library/PrivilegedHelperTools/" + label)},
                   /*quiet=*/true);
  }
  if (label != product_.Label("launcher")) return Absent();
  // The stop lasts as long as the drives need. That wait is the caller's, who tells the user.
  // A shell of `sudo -iu` knows nothing of its user's session; and a launcher that only got the
  // signal would be started again.
  const Command in_session =
      as.empty() ? Command{"env", "XDG_RUNTIME_DIR=" + (kSessions + std::to_string(getuid()))} : as;
  Execute(in_session, {"systemctl", "--user", "--no-block", "stop", label + ".service"},
          /*quiet=*/true);
  // Also what a killed launcher has left. Never a drive's process ("ts3svc -c ..."), which would
  // die at once, with its unsent files.
  const std::string helpers = Literal(product_.path() + "/Contents/Helpers/");
  return Execute(as, {"pkill", "-f", "^" + helpers + "(launcher( |$)|(ts3svc|tsagent|ts3server)$)"},
                 /*quiet=*/true);
}

Outcome DebianRunner::Remove(const Command& as, Command command, bool quiet) {
  const std::string path = command.back();
  if (HoldsVolume(path)) return {.error = "a volume is mounted inside"};
  RemoveUnits(path);
  if (path == product_.path()) {
    const std::string entry =
        "/usr/local/share/applications/com.orvel." + product_.SDK + ".desktop";
    Execute(as, {"rm", "-f", entry}, quiet);
  }
  return Execute(as, command, quiet);
}

// Those that stand for a launch item's file.
void DebianRunner::RemoveUnits(const std::string& file) {
  const bool is_agent = ParentPath(file) == kAgents;
  if (!is_agent && ParentPath(file) != kDaemons) return;
  bool removed = false;
  for (const char* kind : {".socket", ".service"}) {
    const std::string unit = LabelOf(file) + kind;
    const std::string path = (is_agent ? kUserUnits : kSystemUnits) + unit;
    if (!pathExists(path)) continue;
    programs_.RunQuiet(AsRoot({"systemctl", is_agent ? "--global" : "--system", "disable", unit}));
    programs_.Run(AsRoot({"rm", "-f", path}));
    removed = true;
  }
  if (!removed) return;
  if (!is_agent) {
    programs_.RunQuiet(AsRoot({"systemctl", "daemon-reload"}));
    return;
  }
  for (const std::string& uid : readDirNames(kSessions).names) {
    Execute(InSessionOf(uid), {"systemctl", "--user", "daemon-reload"}, /*quiet=*/true);
  }
}

Outcome DebianRunner::RemoveAutostartEntry(const std::string& label) const {
  const std::string folder = DesktopFolder("XDG_CONFIG_HOME", ".config") + "/autostart/";
  return OutcomeOf(RemoveAll(folder + label + ".desktop"));
}

// Qt keeps the settings and the compiled screens of "com.orvel.<name>" under "Orvel/<name>".
Outcome DebianRunner::RemovePreferences(const std::string& domain) const {
  const std::error_code own = RemoveAll(home_ + "/Library/Preferences/" + domain + ".ini");
  if (own || domain != "com.orvel." + product_.SDK) return OutcomeOf(own);
  return OutcomeOf(
      RemoveAll(DesktopFolder("XDG_CONFIG_HOME", ".config") + "/Orvel/" + product_.SDK + ".conf"));
}

std::error_code DebianRunner::RemoveUserPath(const std::string& path) const {
  const std::error_code error = RemoveAll(path);
  if (error || path != home_ + "/Library/Caches/com.orvel." + product_.App) return error;
  return RemoveAll(DesktopFolder("XDG_CACHE_HOME", ".cache") + "/Orvel/" + product_.SDK);
}

std::string DebianRunner::DesktopFolder(const char* variable, const char* usual) const {
  const std::string chosen = OrEmpty(std::getenv(variable));
  return chosen.starts_with('/') ? chosen : JoinPath(home_, usual);
}

}  // namespace uninstall
