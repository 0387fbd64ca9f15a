#pragma once

#include <QSocketNotifier>
#include <functional>
#include <memory>

#include "common/work_queue.h"
#include "standins/server/http/router.h"

namespace server {

// The threads for slow answers. Each kind has its own, so that a silent provider keeps nobody from
// signing in.
class Workers {
 public:
  Workers();

  // From the main thread, on which `deliver` is called later; with a 503 when too many are waiting.
  void Run(SlowAnswer slow, std::function<void(const Response&)> deliver);

 private:
  class Mailbox;
  struct Pool {
    WorkQueue threads;
    int jobs = 0;
  };

  const std::shared_ptr<Mailbox> finished_;
  QSocketNotifier mail_;
  Pool hashing_, provider_calls_;
};

}  // namespace server
