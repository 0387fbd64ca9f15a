#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "platform/wakeup.h"

// The threads that answer a control server's requests. They share one queue, so a request waits
// only while all of them are busy; dealt out in turn, it could get stuck behind a long mount.
class RequestWorkers {
 public:
  // The frames that lead back to the client, then the text: the request's, later the reply's.
  using Message = std::vector<std::string>;
  using Handler = std::function<std::string(const std::string& request)>;

  // The threads hold the object until they have ended, which `Stop` tells them to do.
  static std::shared_ptr<RequestWorkers> Start(int count, Handler handler);

  void Submit(Message request);
  // Readable while there are replies to take.
  int replies_fd() const { return replies_ready_.fd(); }
  std::vector<Message> TakeReplies();

  // Drops the waiting requests and gives the running ones `grace` to finish. One that takes longer
  // runs on, and nobody gets its reply.
  void Stop(std::chrono::milliseconds grace);

 private:
  explicit RequestWorkers(Handler handler) : handler_(std::move(handler)) {}
  void Work();

  const Handler handler_;
  const platform::Wakeup replies_ready_;
  std::mutex mutex_;
  std::condition_variable submitted_, finished_;
  std::deque<Message> requests_;
  std::vector<Message> replies_;
  int busy_ = 0;
  bool stopped_ = false;
};
