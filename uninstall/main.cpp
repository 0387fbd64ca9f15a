// uninstall [--product Tessara|Pavonix]: stops the product for every user, and removes it from the
// machine and from this user's home folder.
#include <unistd.h>

#include <iostream>
#include <thread>

#include "common/files.h"
#include "common/path.h"
#include "common/places.h"
#include "platform/process.h"
#include "uninstall/command_line.h"
#include "uninstall/debian_runner.h"
#include "uninstall/stop.h"
#include "uninstall/uninstaller.h"

namespace uninstall {
namespace {

std::tm LocalTime() {
  const std::time_t seconds = std::time(nullptr);
  std::tm time{};
  localtime_r(&seconds, &time);
  return time;
}

// The copy of ./run has its settings, and the files that it rescues, in the folder that would go.
void RefuseWhileStartedByRun(runner& programs, const Product& product) {
  constexpr char kPrograms[] = R"(^/.*/Tessara3\.app/Contents/Helpers/(launcher|ts3svc)( |$))";
  if (product.IsTessara() &&
      programs.RunQuiet({"pgrep", "-U", std::to_string(getuid()), "-f", kPrograms}).ok()) {
    throw Stop(
        "The copy of Tessara that ./run has started is running. End it with ./run stop, then run "
        "this tool again.");
  }
}

void Remove(const Product& product, const std::string& home) {
  execRunner programs;
  RefuseWhileStartedByRun(programs, product);
  if (!pathExists(product.path())) {
    std::cout << product.App << " is not installed. Removing whatever it left behind.\n";
  }
  std::cout << "This will remove " << product.path() << " and its settings.\n\n";
  DebianRunner tools(programs, product, home);
  uninstaller{.p = product,
              .home = home,
              .user = GetUserName(),
              .euid = geteuid(),
              .run = tools,
              .removeAll = std::bind_front(&DebianRunner::RemoveUserPath, &tools),
              .readDir = readDirNames,
              .exists = pathExists,
              .isOwnFolder = IsOwnFolder,
              .readFile = ReadWholeFile,
              .sleep = [](std::chrono::milliseconds time) { std::this_thread::sleep_for(time); },
              .out = std::cout,
              .guiUserUIDs = [&tools] { return guiUserUIDs(tools); },
              .now = LocalTime,
              .uid = getuid()}
      .Run();
  std::cout << "\n" << product.App << " has been removed.\n";
}

int Fail(const std::string& text) {
  std::cerr << text << "\n";
  return EXIT_FAILURE;
}

}  // namespace
}  // namespace uninstall

int main(int argc, char** argv) {
  using namespace uninstall;
  std::cout << std::unitbuf;  // In step with what the tools print.
  const std::string executable = platform::ExecutablePath(), home = GetHomePath();
  if (executable.empty()) return Fail("cannot find executable path");
  if (home.empty()) return Fail("cannot find the home directory: the user database names none");
  try {
    const std::string name = parseArgs({argv + 1, argv + argc});
    const Choice choice = resolveProduct(ParentPath(executable), name, pathExists);
    if (choice.needs_confirmation) confirmProduct(std::cin, std::cout, choice.product);
    Remove(choice.product, home);
  } catch (const Stop& stop) {
    return Fail("\n" + std::string(stop.what()));
  }
  return EXIT_SUCCESS;
}
