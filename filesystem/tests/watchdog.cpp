#include "filesystem/tests/watchdog.h"

#include <gtest/gtest.h>
#include <sys/wait.h>

#include <csignal>

#include "platform/mounts.h"
#include "platform/process.h"

namespace test {

Watchdog::Watchdog(const std::string& mount_point, std::chrono::seconds limit) {
  // The file is opened now: later its number may be another test's volume.
  const int connection = platform::FindMount(mount_point).value().device_minor;
  const std::string script = "exec 2> /dev/null 3> /sys/fs/fuse/connections/" +
                             std::to_string(connection) +
                             "/abort; trap 'echo 1 >&3; exit' TERM; "
                             "while :; do sleep 1 & wait; done";
  thread_ = std::thread([this, script, limit] {
    // The signal comes when this thread ends.
    const pid_t guard = platform::Spawn("setpriv", {"--pdeathsig", "TERM", "bash", "-c", script});
    ASSERT_GT(guard, 0);
    const bool in_time = stop_.WaitFor(limit);
    EXPECT_TRUE(in_time) << "the drive hangs; its connection is aborted";
    kill(guard, in_time ? SIGKILL : SIGTERM);
    waitpid(guard, nullptr, 0);
  });
}

Watchdog::~Watchdog() {
  stop_.Stop();
  thread_.join();
}

}  // namespace test
