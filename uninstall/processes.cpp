// Ending the product's programs, for every user who has a session.
#include <sstream>

#include "common/text.h"
#include "uninstall/stop.h"
#include "uninstall/uninstaller.h"

namespace uninstall {
namespace {

using namespace std::chrono_literals;

constexpr int kRoundsForApplication = 7, kRoundsForAgent = 5;
// A drive's process runs the service's program, and has 300 s to save the files that are not sent.
constexpr int kRoundsForService = 310;
constexpr int kRoundsWithoutAWord = 2;
constexpr int kFirstPersonalUid = 500;

Command InSessionOf(const std::string& uid, const Command& command) {
  return AsRoot(Joined({"launchctl", "asuser", uid, "sudo", "-u", "#" + uid}, command));
}

std::vector<std::string> OtherUsers(const uninstaller& removal) {
  std::vector<std::string> uids = removal.guiUserUIDs();
  std::erase(uids, std::to_string(removal.euid));
  return uids;
}

}  // namespace

std::vector<std::string> guiUserUIDs(runner& run) {
  const Outcome users = run.RunQuiet({"dscl", ".", "-list", "/Users", "UniqueID"});
  std::vector<std::string> uids;
  for (const std::string& line : tokenize(users.ok() ? users.output : "", '\n')) {
    std::string name, uid, more;
    std::istringstream(line) >> name >> uid >> more;
    if (more.empty() && ParseInteger(uid).value_or(0) >= kFirstPersonalUid &&
        run.RunQuiet(AsRoot({"launchctl", "print", "user/" + uid})).ok()) {
      uids.push_back(uid);
    }
  }
  return uids;
}

void uninstaller::stopApplication() {
  const std::string ui_path = p.path() + "/Contents/MacOS/" + uiExec;
  run.RunQuiet({ui_path, "--quit"});
  quitOtherUsersUI(ui_path);
  waitExit(ui_path, kRoundsForApplication, /*force=*/false);
}

void uninstaller::stopServices() {
  run.RunQuiet({"launchctl", "unload", launchAgentFiles(p).back()});
  unloadOtherUsersAgents();
  const std::string helpers = p.path() + "/Contents/Helpers/";
  for (const char* agent : {"tsagent.app/Contents/MacOS/tsagent", "tsagent"}) {
    waitExit(helpers + agent, kRoundsForAgent, /*force=*/true);
  }
  for (const char* service : {"ts3svc.app/Contents/MacOS/ts3svc", "ts3svc"}) {
    waitExit(helpers + service, kRoundsForService, /*force=*/true,
             "the drives save the files that are not uploaded yet");
  }
}

void uninstaller::waitExit(const std::string& path, int rounds, bool force,
                           const std::string& reason) {
  const std::string pattern = ProcessPattern(path);
  const auto runs = [&] { return run.Run({"pgrep", "-if", pattern}).ok(); };
  for (int round = 0; round < rounds; ++round) {
    if (!runs()) return;
    if (round == kRoundsWithoutAWord && !reason.empty()) {
      out << "waiting up to " << rounds << " s while " << reason << ": " << path << "\n";
    }
    sleep(1s);
  }
  if (!runs() || !force) return;
  // Killed, a drive would leave unsent files without their names. It ends by itself.
  if (run.Run({"pgrep", "-if", "^" + Literal(path) + " -c "}).ok()) {
    throw Stop("A " + p.App + " drive is still saving files that are not uploaded yet. " +
               "Run this tool again in a few minutes.");
  }
  const Command kill = {"pkill", "-9", "-if", pattern};
  out << "force quit: " << path << "\n";
  run.Run(kill);
  sleep(1s);
  if (!runs()) return;
  out << "force quit as root (another user's process): " << path << "\n";
  run.Run(AsRoot(kill));
}

void uninstaller::quitOtherUsersUI(const std::string& ui_path) {
  for (const std::string& other : OtherUsers(*this)) {
    run.RunQuiet(InSessionOf(other, {ui_path, "--quit"}));
  }
}

void uninstaller::unloadOtherUsersAgents() {
  for (const std::string& other : OtherUsers(*this)) {
    for (const std::string& file : launchAgentFiles(p)) {
      run.RunQuiet(InSessionOf(other, {"launchctl", "unload", file}));
    }
  }
}

}  // namespace uninstall
