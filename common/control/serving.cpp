#include "common/control/serving.h"

#include <fcntl.h>
#include <sys/file.h>
#include <syslog.h>

#include <thread>

#include "common/crypto.h"
#include "common/files.h"
#include "common/json_of.h"
#include "common/log.h"
#include "common/path.h"
#include "common/places.h"
#include "common/process_waiter.h"
#include "common/text.h"
#include "platform/profile.h"
#include "platform/standard_streams.h"

namespace {

constexpr std::chrono::seconds kPauseBetweenPortSearches{3};
constexpr int kPortWriteAttempts = 5;
constexpr std::chrono::milliseconds kPauseBetweenPortWrites{200};

void WritePort(int port, const std::string& path, const char* tag) {
  if (path.empty()) {
    TS_LOG(ERROR, tag, "Failed to get INI file path");
    return;
  }
  TS_LOG(MESSAGE, tag, "INI: Update INI file %s", path.c_str());
  TS_LOG(MESSAGE, tag, "INI: Update port number %d", port);
  for (int attempt = 1; attempt <= kPortWriteAttempts; ++attempt) {
    if (attempt > 1) std::this_thread::sleep_for(kPauseBetweenPortWrites);
    if (CreateDirectoryRecursively(ParentPath(path)) &&
        WritePrivateProfileString("NET", "PORT", std::to_string(port), path)) {
      if (attempt > 1) {
        TS_LOG(ERROR, tag, "INI: Updated port number %d on attempt %d", port, attempt);
      }
      return;
    }
    TS_LOG(ERROR, tag, "INI: Failed to update port number %d, errno = %d", port, errno);
  }
  TS_LOG(ERROR, tag, "INI: Gave up updating port number %d after %d attempts", port,
         kPortWriteAttempts);
}

}  // namespace

bool IsRunningAlready(const char* lock_file) {
  const std::string path = GetSettingsPath(lock_file);
  if (path.empty() || !CreateDirectoryRecursively(ParentPath(path))) return false;
  // Never closed: the lock ends with the process.
  const int file = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
  return file >= 0 && flock(file, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
}

bool StartControlServer(const ServerSetup& setup) {
  const ProcessWaiter& waiter = ProcessWaiter::GetInstance();
  CZServerSession& server = CZServerSession::GetInstance();
  server.SetParseFunction(setup.parse);
  while (waiter.GetRunning()) {
    if (const int port = server.Start(setup.first_port); port >= 0) {
      WritePort(port, setup.ini_path, setup.log_tag);
      TS_LOG(MESSAGE, setup.log_tag, "Server starts with port %d", port);
      return true;
    }
    TS_LOG(ERROR, setup.log_tag, "Failed to start server");
    if (setup.on_failure) setup.on_failure();
    waiter.WaitFor(kPauseBetweenPortSearches);
  }
  return false;
}

void EnterDaemon(const char* name) {
  setlogmask(LOG_UPTO(LOG_NOTICE));
  openlog(name, LOG_PID | LOG_CONS | LOG_NDELAY | LOG_PERROR, LOG_USER);
  syslog(LOG_INFO, "Entering Daemon");
  if (!platform::SilenceStreams({STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})) {
    syslog(LOG_ERR, "cannot redirect stdio to /dev/null (errno %d)", errno);
  }
}

std::string MakeReturnString(const std::string& word, const JsonObject& data) {
  return JsonOf({{"cmd", "result"}, {"response_of", word}, {"data", data}}).ToText();
}

std::string OwnerTag(const std::string& user_token) {
  return user_token.empty() ? "" : AsciiUpper(HexEncode(Sha256("ts3-mount-owner:" + user_token)));
}
