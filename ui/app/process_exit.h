// How a process of the interface learns that it is to end, and how it ends.
#pragma once

#include <QObject>
#include <functional>

namespace ui {

// Closes the log and exits at once: workers may hang in a library, so nothing is destroyed.
[[noreturn]] void exitProcess(int status = 0);

// From now on SIGTERM and SIGINT are kept for `ExitWatch`. Needs no application object.
void holdShutdownSignals();

// Calls `handler` from the event loop for each wish that the process end, with the reason: the
// signal's name, or `kExitRequest` for the desktop's request. One for each process.
class ExitWatch : public QObject {
 public:
  static constexpr char kExitRequest[] = "종료 요청";

  explicit ExitWatch(std::function<void(const QString& reason)> handler);

 private:
  bool eventFilter(QObject* watched, QEvent* event) override;

  const std::function<void(const QString&)> handler_;
};

}  // namespace ui
