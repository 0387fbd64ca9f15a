#include "ui/app/process_exit.h"

#include <QCoreApplication>
#include <QSocketNotifier>
#include <atomic>
#include <csignal>

#include "platform/wakeup.h"
#include "ui/log/ts_log.h"

namespace ui {
namespace {

std::atomic<const platform::Wakeup*> g_signalled = nullptr;
std::atomic<int> g_signal = 0;

void onSignal(int number) {
  const int error = errno;
  g_signal = number;
  g_signalled.load()->Signal();
  errno = error;
}

}  // namespace

void exitProcess(int status) {
  TsLog::close();
  std::quick_exit(status);
}

void holdShutdownSignals() {
  if (g_signalled) return;
  g_signalled = new platform::Wakeup;
  std::signal(SIGTERM, onSignal);
  std::signal(SIGINT, onSignal);
}

ExitWatch::ExitWatch(std::function<void(const QString&)> handler) : handler_(std::move(handler)) {
  holdShutdownSignals();
  connect(new QSocketNotifier(g_signalled.load()->fd(), QSocketNotifier::Read, this),
          &QSocketNotifier::activated, this, [this] {
            g_signalled.load()->Reset();
            handler_(g_signal == SIGINT ? "SIGINT" : "SIGTERM");
          });
  qApp->installEventFilter(this);
}

// Qt would ask the windows first, and ours never agrees to close.
bool ExitWatch::eventFilter(QObject* watched, QEvent* event) {
  if (event->type() != QEvent::Quit || watched != qApp) return false;
  handler_(kExitRequest);
  return true;
}

}  // namespace ui
