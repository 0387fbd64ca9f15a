#include "service/parent/parent_main.h"

#include <sys/stat.h>
#include <syslog.h>

#include <cstdio>
#include <filesystem>

#include "common/control/serving.h"
#include "common/log.h"
#include "common/process_waiter.h"
#include "platform/mounts.h"
#include "platform/profile.h"
#include "platform/system.h"
#include "service/commands/msg_processor.h"
#include "service/drives/child_monitor.h"
#include "service/drives/drive_list.h"
#include "service/drives/upload_linger.h"
#include "service/fskit/fskit_session.h"
#include "service/fskit/stale_mounts.h"
#include "service/pipe/pipe_session.h"
#include "service/settings.h"

namespace {

using namespace std::chrono_literals;

constexpr int kFirstControlPort = 49878;
// Well within the 8 s after which the launcher kills the service.
constexpr std::chrono::milliseconds kTimeToUnmountAtExit = 5s;

// Removes the FIFOs that an earlier run has left. Not those of other users, as root could: a drive
// that is just starting would wait for its own for ever.
void CleanPipe() {
  std::error_code ignored;
  for (const auto& entry : std::filesystem::directory_iterator(kPipeFolder, ignored)) {
    const std::string path = entry.path();
    struct stat status;
    if (entry.path().filename().native().starts_with(kPipePrefix) &&
        lstat(path.c_str(), &status) == 0 && status.st_uid == getuid()) {
      unlink(path.c_str());
    }
  }
}

// Of drives whose processes died together with their service. The system's own clean-up leaves a
// volume that only its user may look at. Before there is a session: later one could be mounted
// there between the look and the unmount.
void ClearDeadVolumes() {
  for (const platform::MountEntry& volume : platform::MountTable()) {
    if (volume.type != "tessara" || volume.fuse_owner != getuid()) continue;
    ChildMonitor::ClearDeadVolume(volume.path);
  }
}

// They have nothing to save yet, but their storage may be silent for a minute.
void EndMountsUnderWay() {
  for (const SessionPtr& drive : DriveList::Instance().All()) drive->TerminateChild();
}

void UnmountFuseDrives() {
  const Sessions drives = DriveList::Instance().Select(
      [](DriveSession& session) { return session.IsFuseDrive() && session.IsMounted(); });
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
  EndMountsUnderWay();
  UnmountFuseDrives();
  UploadLinger::Instance().End();
  // The agent mounts again what a service had that has died. The events may not reach it any more.
  const std::string run = platform::BootId() + " " + std::to_string(getpid());
  if (!WritePrivateProfileString("NET", "ENDED", run, GetINIFilePath())) {
    TS_LOG(WARNING, kLogService, "ts3svc.ini cannot be written, errno = %d", errno);
  }
  CZServerSession::GetInstance().Stop();
  CFSKitSession::ReleaseAllForExit();
  TS_LOG(DEBUG, kLogService, "Server stopped");
}

}  // namespace

void StartParent() {
  // The clients would turn to this one, and no longer reach the drives of the other.
  if (IsRunningAlready("ts3svc.lock")) {
    constexpr char kRefusal[] = "This user's mount service is running already";
    WriteEvent("ts3svc", LOG_ERR, kRefusal);
    std::fprintf(stderr, "%s\n", kRefusal);
    return;
  }
  InitLog();
  ProcessWaiter::NotifyOnSigterm();
  CleanPipe();
  ClearDeadVolumes();
  UploadLinger::Instance().End();
  CleanupStaleFSKitMounts();
  if (StartControlServer(
          {kFirstControlPort, GetINIFilePath(), kLogService, MsgProcessor::Process})) {
    ProcessWaiter::GetInstance().Wait();
  }
  StopServer();
}

void StartParentAsDaemon() {
  EnterDaemon("ts3svc");
  StartParent();
  closelog();
}
