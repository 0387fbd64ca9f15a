#include "common/control/request_workers.h"

#include <thread>
#include <utility>

#include "common/guarded.h"

std::shared_ptr<RequestWorkers> RequestWorkers::Start(size_t usual, size_t most, Handler handler) {
  std::shared_ptr<RequestWorkers> workers(new RequestWorkers(usual, most, std::move(handler)));
  const std::lock_guard lock(workers->mutex_);
  while (workers->threads_ < usual) workers->AddThread();
  return workers;
}

void RequestWorkers::AddThread() {
  std::thread([self = shared_from_this()] { self->Work(); }).detach();
  ++threads_;
}

void RequestWorkers::Submit(Message request) {
  const std::lock_guard lock(mutex_);
  requests_.push_back(std::move(request));
  submitted_.notify_one();
  if (requests_.size() <= idle_ || threads_ == most_) return;
  RunGuarded(kLogService, "Another worker", [this] { AddThread(); });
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
  while (!requests_.empty() || idle_ < usual_) {
    ++idle_;
    submitted_.wait(lock, [this] { return stopped_ || !requests_.empty(); });
    --idle_;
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
  --threads_;
}
