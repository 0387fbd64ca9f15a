// Keeps the interface to one instance for each user: the first start listens on a socket, and later
// ones hand it their request. It works before there is an application object, and the primary
// answers from a thread of its own, so that a busy event loop doesn't pass for a dead instance.
#pragma once

#include <QString>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/unique_fd.h"
#include "platform/wakeup.h"
#include "ui/instance/instance_op.h"

namespace ui {

enum class SingleInstanceResult {
  primary,
  secondary,  // Another instance has answered.
  denied,     // The path is another user's, or closed to us.
};

// For one thread at a time.
class InstanceChannel {
 public:
  explicit InstanceChannel(std::string path = instanceSocketName());
  ~InstanceChannel();

  // Takes the path over from whatever doesn't answer as an instance within a second. Blocks. Throws
  // std::system_error when it can't be bound for another reason than permissions.
  SingleInstanceResult acquire();
  // About the outcome of acquire(); may be empty.
  const QString& status() const { return status_; }

  // Hands the primary's operations to `handler` on the event loop, first those that have waited.
  void listen(std::function<void(const InstanceOp&)> handler);

  // Blocks for at most two seconds. A failure is only logged.
  void sendToPrimary(const InstanceOp& op) const;

  void close();

 private:
  using Handler = std::function<void(const InstanceOp&)>;

  bool PrimaryAnswers(bool& no_permission, bool& stranger) const;
  SingleInstanceResult Deny();
  void Serve();
  // False when the connection is over.
  bool ReadLines(int connection, std::string& unfinished);
  void HandleLine(int connection, const std::string& line);
  void Post(const InstanceOp& op);  // Needs `mutex_`.

  const std::string path_;
  QString status_;
  bool closed_ = false;
  platform::UniqueFd listener_;
  const platform::Wakeup stop_;
  std::thread server_;

  std::mutex mutex_;
  std::shared_ptr<Handler> handler_;
  std::vector<InstanceOp> held_;
};

}  // namespace ui
