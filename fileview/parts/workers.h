#pragma once

#include <functional>
#include <future>
#include <vector>

#include "common/guarded.h"
#include "fileview/logger.h"

// The threads of one window, each with one job. Its end waits for them. For the window's thread.
class Workers {
 public:
  void Start(std::function<void()> job) {
    FollowHostLogger();
    std::erase_if(jobs_, [](const std::future<void>& started) {
      return started.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    });
    jobs_.push_back(std::async(std::launch::async, [job = std::move(job)]() mutable {
      RunGuarded(kLogQt, "Worker", std::exchange(job, nullptr));
    }));
  }

  void Join() { jobs_.clear(); }

 private:
  std::vector<std::future<void>> jobs_;
};
