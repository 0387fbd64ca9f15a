#include "common/semaphore.h"

#include <gmock/gmock.h>

#include <atomic>
#include <future>

namespace {

using namespace std::chrono_literals;

TEST(Semaphore, HandsOutExactlyWhatWasPosted) {
  Semaphore semaphore(1);
  semaphore.Post();
  semaphore.Wait();
  semaphore.Wait();
  semaphore.Post();
  semaphore.PostAll();  // Nobody waits, so the unit is discarded.
  auto waiter = std::async(std::launch::async, [&] { semaphore.Wait(); });
  EXPECT_EQ(waiter.wait_for(50ms), std::future_status::timeout);
  semaphore.Post();
}

TEST(SemaphoreWithFn, APostAloneDoesNotEndTheWait) {
  std::atomic<bool> ready = false;
  SemaphoreWithFn semaphore([&] { return ready.load(); });
  auto waiter = std::async(std::launch::async, [&] { semaphore.Wait(); });
  semaphore.PostAll();
  EXPECT_EQ(waiter.wait_for(50ms), std::future_status::timeout);
  ready = true;
  semaphore.PostAll();
}

}  // namespace
