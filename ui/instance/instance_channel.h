// Keeps the interface to one instance for each user: the first start listens on a socket, and later
// ones hand it their request. A thread reads them, and the event loop answers: an instance whose
// loop stands still is replaced by the next start.
#pragma once

#include <QString>
#include <functional>
#include <memory>
#include <thread>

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

  // Takes the path over from whatever doesn't answer as an instance. One that is silent is asked to
  // quit first. Blocks. Throws std::system_error when the path can't be bound for another reason
  // than permissions.
  SingleInstanceResult acquire();
  // About the outcome of acquire(); may be empty.
  const QString& status() const { return status_; }

  // From now on the event loop answers later starts and hands their operations to `handler`, first
  // those that have waited.
  void listen(std::function<void(const InstanceOp&)> handler);

  // Blocks for at most two seconds. A failure is only logged.
  void sendToPrimary(const InstanceOp& op) const;

  // The next start becomes the primary. The handler may call it.
  void close();

 private:
  struct Errands;
  using Connection = std::shared_ptr<const platform::UniqueFd>;

  bool primaryAnswers(bool& no_permission, bool& stranger) const;
  SingleInstanceResult deny();
  void serve();
  // False when the connection is over.
  bool readLines(const Connection& connection, std::string& unfinished);
  void handleLine(const Connection& connection, const std::string& line);
  void runErrands();

  const std::string path_;
  QString status_;
  bool closed_ = false;
  platform::UniqueFd listener_;
  const platform::Wakeup stop_;
  const std::shared_ptr<Errands> errands_;
  std::thread server_;
  bool must_quit_ = false;  // The thread's own. With a loop that stands still, it does so itself.
};

}  // namespace ui
