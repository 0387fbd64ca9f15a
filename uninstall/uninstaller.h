// One removal. It reaches the system through its fields only. Every step can be repeated, and goes
// on when a tool fails.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <ctime>
#include <functional>
#include <optional>
#include <ostream>

#include "uninstall/files.h"
#include "uninstall/product.h"
#include "uninstall/runner.h"

namespace uninstall {

struct uninstaller {
  // Throws Stop: as root, without the administrator's password, and when a volume stays mounted.
  void Run();

  Product p;
  std::string home;  // Empty: unknown.
  std::string user;  // The log-in name.
  uid_t euid;
  runner& run;
  std::function<std::error_code(const std::string& path)> removeAll;
  std::function<Listing(const std::string& path)> readDir;
  std::function<bool(const std::string& path)> exists;
  std::function<bool(const std::string& path)> isOwnFolder;
  std::function<std::optional<std::string>(const std::string& path)> readFile;
  std::function<void(std::chrono::milliseconds)> sleep;
  std::ostream& out;
  std::function<std::vector<std::string>()> guiUserUIDs;
  std::string uiExec;  // Read from the bundle when the removal begins.
  std::function<std::tm()> now;
  uid_t uid;  // The real one.

  // ---- uninstaller.cpp ----
  void banner(const std::string& title);
  std::string readUIExecutable();
  void removeLaunchItems();
  void removeFirewallRules();
  void removeBundle();
  void removeTsfuse();
  // Why the shared FUSE package must stay; empty when nothing speaks for it.
  std::string otherTsfuseMarker();

  // ---- install_log.cpp ----
  void appendInstallLog(const std::string& text);
  void adoptOldInstallLog();

  // ---- processes.cpp ----
  void stopApplication();
  void stopServices();
  // Gives the program a second for each round. `reason` is told when it takes more than a moment.
  void waitExit(const std::string& path, int rounds, bool force, const std::string& reason = {});
  void quitOtherUsersUI(const std::string& ui_path);
  void unloadOtherUsersAgents();

  // ---- volumes.cpp ----
  std::vector<std::string> mountPoints();
  bool stillMounted(const std::string& mount_point);
  void unmountVolumes();

  // ---- user_files.cpp ----
  // Answers where files of the user's are left that no server has.
  std::vector<std::string> removeUserFiles();
  void removeUserDir(const std::string& path);
  void removeAllBut(const std::string& folder, const std::vector<std::string>& kept);
  void removePreferences();
  void removeLaunchAtLogin(const std::string& label);
  void removeLaunchAtLoginPlists();
  bool pointsUnderApp(const std::string& property_list, const std::string& app);
  bool holdsFiles(const std::string& path);
  std::vector<std::string> unsentFolders(const std::string& settings_folder);
};

// The users who have a session, as decimal texts.
std::vector<std::string> guiUserUIDs(runner& run);

// The product's volumes among those that `mount` has printed.
std::vector<std::string> tsfsMountPoints(const std::string& mount_output, const std::string& sdk);

std::string firewallRemoveLogLine(const std::string& path, const Outcome& outcome);

// Empty when either is.
std::string fsExtensionDataDir(const std::string& home, const std::string& extension_id);

}  // namespace uninstall
