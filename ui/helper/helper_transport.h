// Frames (helper_wire.h) over the two sockets, for both sides. Only the same user is talked to.
#pragma once

#include <QObject>
#include <functional>
#include <optional>

#include "platform/unique_fd.h"
#include "ui/helper/helper_wire.h"

namespace ui {

// A connection to the other side's socket. Each step blocks for at most a second, and throws
// std::system_error when it fails.
class HelperConnection {
 public:
  explicit HelperConnection(const std::string& path);

  void write(const JsonObject& message) const;
  QString read() const;  // May also throw HelperFrameError.

 private:
  const platform::UniqueFd socket_;
};

class HelperSocketBusy : public std::runtime_error {
 public:
  explicit HelperSocketBusy(const std::string& path)
      : std::runtime_error("HelperSocketBusy: " + path + " 에 살아 있는 서버가 있다") {}
};

// Serves a socket from the event loop for as long as it lives; its file stays. What is no message
// is logged and dropped.
class HelperServerHandle : public QObject {
 public:
  // Gets a message's "op" and the whole object, and gives the reply when there is to be one. It
  // must not destroy the handle.
  using Handler = std::function<std::optional<JsonObject>(const QString&, const JsonObject&)>;

  // Replaces a file that nobody serves. Throws HelperSocketBusy, or std::system_error.
  HelperServerHandle(const std::string& path, Handler handler);
  ~HelperServerHandle() override;

 private:
  class Client;

  void accept();

  const Handler handler_;
  const platform::UniqueFd listener_;
};

}  // namespace ui
