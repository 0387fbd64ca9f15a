#include "service/drives/child_monitor.h"

#include <csignal>

#include "common/background.h"
#include "common/guarded.h"
#include "platform/mounts.h"
#include "service/drives/parent_pipe.h"

namespace ChildMonitor {
namespace {

// A dead volume answers at once; one that hangs is alive.
constexpr std::chrono::seconds kTimeToAnswer{2};

}  // namespace

bool Add(std::shared_ptr<CParentPipe> session, std::shared_ptr<platform::ChildProcess> child) {
  const auto watch = [session, child] {
    const int status = child->Reap();
    TS_LOG(DEBUG, kLogService, "child %d ended with status %d", child->pid(), status);
    RunGuarded(kLogService, "OnChildEnded", [&] { session->OnChildEnded(); });
  };
  if (RunGuarded(kLogService, "ChildMonitor::Add", [&] { std::thread(watch).detach(); })) {
    return true;
  }
  child->Signal(SIGKILL);
  child->Reap();
  return false;
}

void ClearDeadVolume(const std::string& path) {
  if (path.empty() || !platform::IsMounted(path)) return;
  const auto is_dead = AwaitResult(RunInBackground([path] { return platform::IsDead(path); }),
                                   Deadline(kTimeToAnswer));
  if (!is_dead.value_or(false)) return;
  if (const int error = platform::Unmount(path, true); error != 0 && platform::IsMounted(path)) {
    TS_LOG(ERROR, kLogService, "Failed to unmount the dead volume %s, errno %d", path.c_str(),
           error);
  }
}

}  // namespace ChildMonitor
