#include "standins/server/net/workers.h"

namespace server {
namespace {

constexpr int kHashingThreads = 2, kProviderThreads = 16, kMostJobs = 64;

}  // namespace

Workers::Workers() {
  hashing_.threads.setMaxThreadCount(kHashingThreads);
  provider_calls_.threads.setMaxThreadCount(kProviderThreads);
}

void Workers::Run(SlowAnswer slow, std::function<void(const Response&)> deliver) {
  Pool& pool = slow.kind == SlowAnswer::Kind::kHashing ? hashing_ : provider_calls_;
  if (pool.jobs == kMostJobs) return deliver(Response::Error(503, "The server is busy."));
  ++pool.jobs;
  pool.threads.start([this, &pool, work = std::move(slow.work), deliver = std::move(deliver)] {
    QMetaObject::invokeMethod(&main_thread_, [&pool, finish = work(), deliver] {
      --pool.jobs;
      deliver(finish());
    });
  });
}

}  // namespace server
