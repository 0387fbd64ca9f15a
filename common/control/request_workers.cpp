#include "common/control/request_workers.h"

#include <thread>
#include <utility>

std::shared_ptr<RequestWorkers> RequestWorkers::Start(int count, Handler handler) {
  std::shared_ptr<RequestWorkers> workers(new RequestWorkers(std::move(handler)));
  for (int i = 0; i < count; ++i) std::thread([workers] { workers->Work(); }).detach();
  return workers;
}

void RequestWorkers::Submit(Message request) {
  const std::lock_guard lock(mutex_);
  requests_.push_back(std::move(request));
  submitted_.notify_one();
}

std::vector<RequestWorkers::Message> RequestWorkers::TakeReplies() {
  const std::lock_guard lock(mutex_);
  replies_ready_.Reset();
  return std::exchange(replies_, {});
}

void RequestWorkers::Stop(std::chrono::milliseconds grace) {
  std::unique_lock lock(mutex_);
  stopped_ = true;
  submitted_.notify_all();
  finished_.wait_for(lock, grace, [this] { return busy_ == 0; });
}

void RequestWorkers::Work() {
  std::unique_lock lock(mutex_);
  for (;;) {
    submitted_.wait(lock, [this] { return stopped_ || !requests_.empty(); });
    if (stopped_) return;
    Message message = std::move(requests_.front());
    requests_.pop_front();
    ++busy_;
    lock.unlock();
    message.back() = handler_(message.back());
    lock.lock();
    --busy_;
    replies_.push_back(std::move(message));
    replies_ready_.Signal();
    finished_.notify_all();
  }
}
