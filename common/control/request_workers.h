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

// The threads that answer a control server's requests. They share one queue, and while all are busy
// another one is started: mounts and servers may hang, and an unmount must not wait for those.
class RequestWorkers : public std::enable_shared_from_this<RequestWorkers> {
 public:
  // The frames that lead back to the client, then the text: the request's, later the reply's.
  using Message = std::vector<std::string>;
  using Handler = std::function<std::string(const std::string& request)>;

  // From `usual` to `most` threads. They hold the object until they have ended, which `Stop` tells
  // them to do.
  static std::shared_ptr<RequestWorkers> Start(size_t usual, size_t most, Handler handler);

  void Submit(Message request);
  // Readable while there are replies to take.
  int replies_fd() const { return replies_ready_.fd(); }
  std::vector<Message> TakeReplies();

  // Drops the waiting requests and gives the running ones `grace` to finish. One that takes longer
  // runs on, and nobody gets its reply.
  void Stop(std::chrono::milliseconds grace);

 private:
  RequestWorkers(size_t usual, size_t most, Handler handler)
      : usual_(usual), most_(most), handler_(std::move(handler)) {}
  void AddThread();
  void Work();

  const size_t usual_, most_;
  const Handler handler_;
  const platform::Wakeup replies_ready_;
  std::mutex mutex_;
  std::condition_variable submitted_, finished_;
  std::deque<Message> requests_;
  std::vector<Message> replies_;
  size_t threads_ = 0, idle_ = 0, busy_ = 0;
  bool stopped_ = false;
};
