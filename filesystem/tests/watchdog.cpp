#include "filesystem/tests/watchdog.h"

#include <gtest/gtest.h>
#include <sys/wait.h>

#include <csignal>
#include <future>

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
  std::promise<void> spawned;
  const std::future<void> started = spawned.get_future();
  thread_ = std::thread([this, script, limit, spawned = std::move(spawned)]() mutable {
    // The signal comes when this thread ends.
    const pid_t guard = platform::Spawn("setpriv", {"--pdeathsig", "TERM", "bash", "-c", script});
    spawned.set_value();
    ASSERT_GT(guard, 0);
    const bool in_time = stop_.WaitFor(limit);
    EXPECT_TRUE(in_time) << "the drive hangs; its connection is aborted";
    kill(guard, in_time ? SIGKILL : SIGTERM);
    waitpid(guard, nullptr, 0);
  });
  started.wait();  // Or it could inherit a file of the test, and its close would flush that.
}

Watchdog::~Watchdog() {
  stop_.Stop();
  thread_.join();
}

}  // namespace test
