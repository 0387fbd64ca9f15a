// launcher INSTANCE DESCRIPTION.json: keeps the user's background programs running until SIGTERM.
//
//   {"0": {"name": "ts3svc", "program": "/path/ts3svc", "argc": 1, "args": {"0": "-d"},
//          "run_once": false},
//    "1": ...}
#include <syslog.h>

#include <unordered_map>

#include "common/files.h"
#include "common/log.h"
#include "common/log_settings.h"
#include "common/process_waiter.h"
#include "launcher/child_proc.h"
#include "platform/standard_streams.h"
#include "platform/system.h"

namespace {

using Children = std::unordered_map<std::string, std::unique_ptr<ChildProc>>;

// The service manager restarts a launcher that has failed, which can't help a wrong installation.
enum ExitStatus { kCannotStart = 0, kStopped = 1 };

std::optional<std::string> ReadData(const char* path) {
  TS_LOG(ERROR, kLogLauncher, "Read data from %s", path);
  const auto text = ReadWholeFile(path);
  if (text && !text->empty()) return text->substr(0, text->find('\0'));
  if (text) {
    TS_LOG(ERROR, kLogLauncher, "Size of read %s is 0", path);
  } else {
    TS_LOG(ERROR, kLogLauncher, "Failed to open file %s", path);
  }
  TS_LOG(ERROR, kLogLauncher, "Failed to read data from %s", path);
  return std::nullopt;
}

// Of two entries with one name the later stays.
bool StartEntries(const std::string& text, Children& children) try {
  const JsonObject description(text);
  if (!description.IsObject()) throw AERROR::JSON_ERROR;
  for (int i = 0; description.HasObject(std::to_string(i).c_str()); ++i) {
    const JsonObject entry = description[std::to_string(i)];
    if (entry.HasObject("name")) {
      children[entry["name"]] = std::make_unique<ChildProc>(entry);
    } else {
      TS_LOG(ERROR, kLogLauncher, "There is an item without name.");
    }
  }
  return true;
} catch (...) {
  TS_LOG(ERROR, kLogLauncher, "Error while parsing saved json string.");
  return false;
}

}  // namespace

int main(int argc, char** argv) {
  platform::SilenceStreams({STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO});
  ProcessWaiter::NotifyOnSigterm();
  if (argc < 3) {
    WriteEvent("Orvel Launcher", LOG_ERR, "wrong parameters.");
    return kCannotStart;
  }
  if (!OpenProcessLog("launcher")) {
    WriteEvent(std::string("Orvel Launcher for ") + argv[1], LOG_ERR,
               "Failed to initialize logger");
  }
  const auto text = ReadData(argv[2]);
  Children children;
  const bool started = text && StartEntries(*text, children);
  if (started) ProcessWaiter::GetInstance().Wait();
  // All are asked first, so that their times to end run side by side.
  for (const auto& [name, child] : children) child->RequestStop();
  children.clear();
  return started ? kStopped : kCannotStart;
}
