#include "fileview/locks/service_use.h"

#include <condition_variable>
#include <future>
#include <mutex>
#include <optional>

#include "clientlib/ts3api.h"
#include "common/background.h"

namespace {

constexpr std::chrono::milliseconds kPatience{100};

struct Opening {
  std::mutex users_mutex;  // Held while the library is closed, so that a new user waits for that.
  int users = 0;
  std::future<int> opener;

  std::mutex mutex;
  std::condition_variable changed;
  std::optional<bool> open;  // Nothing while the opener waits.
};

// Never destroyed: a lock client's thread may outlive the program's main function.
Opening& Shared() {
  static auto* const opening = new Opening;
  return *opening;
}

void SetOpen(std::optional<bool> open) {
  const std::lock_guard lock(Shared().mutex);
  Shared().open = open;
  Shared().changed.notify_all();
}

}  // namespace

ServiceUse::ServiceUse() {
  const std::lock_guard lock(Shared().users_mutex);
  if (Shared().users++ > 0) return;
  SetOpen(std::nullopt);
  Shared().opener = RunInBackground([] {
    const int result = TS3_INIT("libfileview");
    SetOpen(result == 0);
    return result;
  });
}

ServiceUse::~ServiceUse() {
  const std::lock_guard lock(Shared().users_mutex);
  if (--Shared().users > 0) return;
  // A shutdown ends the wait for an absent service, but only once that wait has begun.
  bool closed = false;
  while (Shared().opener.wait_for(kPatience) != std::future_status::ready)
    closed = TS3_SHUTDOWN() == 0 || closed;
  if (Shared().opener.get() == 0 && !closed) TS3_SHUTDOWN();
}

bool ServiceUse::AwaitOpen() const {
  std::unique_lock lock(Shared().mutex);
  Shared().changed.wait(lock, [this] { return cancelled_ || Shared().open; });
  return !cancelled_ && *Shared().open;
}

void ServiceUse::Cancel() {
  const std::lock_guard lock(Shared().mutex);
  cancelled_ = true;
  Shared().changed.notify_all();
}
