// ts3server stands in for the maker's account, push, sign-in, lock and version services.
#include <unistd.h>

#include <cerrno>
#include <iostream>

#include "common/keyed_database.h"
#include "common/log.h"
#include "common/log_settings.h"
#include "common/path.h"
#include "common/places.h"
#include "platform/system.h"
#include "standins/server/commands.h"
#include "standins/server/log_tag.h"
#include "standins/server/serve.h"

namespace {

enum ExitStatus { kDone = 0, kFailed = 1, kBadUsage = 2 };

int Fail(const std::string& reason) {
  TS_LOG(ERROR, kLogServer, "%s", reason.c_str());
  std::cerr << "ts3server: " << reason << "\n";
  return kFailed;
}

int Run(const server::Settings& settings, const std::vector<std::string>& command) try {
  if (command.empty()) OpenProcessLog("_ts3server_");
  if (!settings.PrepareFile()) return Fail(settings.IniPath() + ": " + platform::ErrorText(errno));
  if (command.empty()) {
    // The installed launcher starts it for everybody, and again whenever it ends.
    while (!settings.IsWanted()) pause();
    server::Serve(settings);
  } else if (!server::RunCommand(settings, command)) {
    std::cerr << server::kUsage;
    return kBadUsage;
  }
  return kDone;
} catch (const DatabaseError& error) {
  const char* way_out = error.lasting ? ". Put a backup in its place, or move it away to begin "
                                        "without accounts; each computer keeps its own drives"
                                      : "";
  return Fail(settings.DatabasePath() + ": " + error.what() + way_out);
} catch (const std::exception& error) {
  return Fail(error.what());
}

}  // namespace

int main(int argc, char** argv) {
  std::vector<std::string> words(argv + 1, argv + argc);
  std::string folder = ParentPath(GetSettingsPath("server.ini"));
  if (words.size() >= 2 && words[0] == "--folder") {
    folder = words[1];
    words.erase(words.begin(), words.begin() + 2);
  }
  if (folder.empty()) return Fail("the home folder is unknown");
  return Run(server::Settings(folder), words);
}
