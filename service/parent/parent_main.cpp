#include "service/parent/parent_main.h"

#include <syslog.h>

#include <filesystem>

#include "common/control/server_session.h"
#include "common/log.h"
#include "common/process_waiter.h"
#include "platform/standard_streams.h"
#include "service/commands/msg_processor.h"
#include "service/drives/drive_list.h"
#include "service/fskit/fskit_session.h"
#include "service/fskit/stale_mounts.h"
#include "service/settings.h"

namespace {

using namespace std::chrono_literals;

constexpr int kFirstControlPort = 49878;
constexpr auto kPauseBetweenPortSearches = 3s;
// Well within the 8 s after which the launcher kills the service.
constexpr std::chrono::milliseconds kTimeToUnmountAtExit = 5s;

// Removes the FIFOs that an earlier run has left.
void CleanPipe() {
  std::error_code ignored;
  for (const auto& entry : std::filesystem::directory_iterator(kPipeFolder, ignored)) {
    if (entry.path().filename().native().starts_with(kPipePrefix)) unlink(entry.path().c_str());
  }
}

// False when the service was told to stop before it found a port.
bool StartServer(const ProcessWaiter& waiter) {
  CZServerSession& server = CZServerSession::GetInstance();
  server.SetParseFunction(MsgProcessor::Process);
  while (waiter.GetRunning()) {
    if (const int port = server.Start(kFirstControlPort); port >= 0) {
      WritePort(port);
      TS_LOG(MESSAGE, kLogService, "Server starts with port %d", port);
      return true;
    }
    TS_LOG(ERROR, kLogService, "Failed to start server");
    waiter.WaitFor(kPauseBetweenPortSearches);
  }
  return false;
}

void UnmountFuseDrives() {
  const Sessions drives = DriveList::Instance().Select(
      [](CParentPipe& session) { return session.IsFuseDrive() && session.IsMounted(); });
  if (drives.empty()) return;
  TS_LOG(MESSAGE, kLogService, "Unmounting %zu FUSE drive(s) before exit (tessara3#1030)",
         drives.size());
  const size_t finished =
      UnmountInParallel(drives, /*force=*/true, /*all=*/false, Deadline(kTimeToUnmountAtExit));
  if (finished < drives.size()) {
    TS_LOG(WARNING, kLogService,
           "%zu of %zu FUSE drive(s) did not unmount within %lld ms -- their children unmount on "
           "parent loss",
           drives.size() - finished, drives.size(),
           static_cast<long long>(kTimeToUnmountAtExit.count()));
  } else {
    TS_LOG(MESSAGE, kLogService, "Unmounted %zu FUSE drive(s) before exit", finished);
  }
}

void StopServer() {
  UnmountFuseDrives();
  CZServerSession::GetInstance().Stop();
  CFSKitSession::ReleaseAllForExit();
  TS_LOG(DEBUG, kLogService, "Server stopped");
}

}  // namespace

void StartParent() {
  InitLog();
  ProcessWaiter::NotifyOnSigterm();
  CleanPipe();
  CleanupStaleFSKitMounts();
  const ProcessWaiter& waiter = ProcessWaiter::GetInstance();
  if (StartServer(waiter)) waiter.Wait();
  StopServer();
}

void StartParentAsDaemon() {
  setlogmask(LOG_UPTO(LOG_NOTICE));
  openlog("ts3svc", LOG_PID | LOG_CONS | LOG_NDELAY | LOG_PERROR, LOG_USER);
  syslog(LOG_INFO, "Entering Daemon");
  if (!platform::SilenceStreams({STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})) {
    syslog(LOG_ERR, "cannot redirect stdio to /dev/null (errno %d)", errno);
  }
  StartParent();
  closelog();
}
