#include "standins/server/net/workers.h"

#include <mutex>
#include <utility>
#include <vector>

#include "platform/wakeup.h"
#include "standins/server/log_tag.h"

namespace server {
namespace {

constexpr int kHashingThreads = 2, kProviderThreads = 16, kMostJobs = 64;

}  // namespace

// What is left to do on the main thread. Qt's own queue would do, but the thread sanitizer cannot
// see into it, and would take all that passes through it for a race.
class Workers::Mailbox {
 public:
  int fd() const { return wakeup_.fd(); }

  void Put(std::function<void()> step) {
    const std::lock_guard lock(mutex_);
    steps_.push_back(std::move(step));
    wakeup_.Signal();
  }

  std::vector<std::function<void()>> TakeAll() {
    const std::lock_guard lock(mutex_);
    wakeup_.Reset();
    return std::exchange(steps_, {});
  }

 private:
  const platform::Wakeup wakeup_;
  std::mutex mutex_;
  std::vector<std::function<void()>> steps_;
};

Workers::Workers()
    : finished_(std::make_shared<Mailbox>()),
      mail_(finished_->fd(), QSocketNotifier::Read),
      hashing_{{kLogServer, "hashing", kHashingThreads}},
      provider_calls_{{kLogServer, "provider call", kProviderThreads}} {
  QObject::connect(&mail_, &QSocketNotifier::activated, [this] {
    for (const auto& step : finished_->TakeAll()) step();
  });
}

void Workers::Run(SlowAnswer slow, std::function<void(const Response&)> deliver) {
  Pool& pool = slow.kind == SlowAnswer::Kind::kHashing ? hashing_ : provider_calls_;
  if (pool.jobs == kMostJobs) return deliver(Response::Error(503, "The server is busy."));
  pool.threads.Post([&pool, finished = finished_, work = std::move(slow.work),
                     deliver = std::move(deliver)]() mutable {
    finished->Put([&pool, finish = work(), deliver = std::move(deliver)] {
      --pool.jobs;
      deliver(finish());
    });
  });
  ++pool.jobs;
}

}  // namespace server
