#include "ui/state/event_loop.h"

#include <QCoreApplication>
#include <mutex>

namespace ui {
namespace {

// A worker may end while the application object is being destroyed, or after the statics are.
struct Loop {
  std::mutex mutex;
  QObject* receiver = nullptr;
};

Loop& TheLoop() {
  static Loop* const loop = new Loop;
  return *loop;
}

void SetReceiver(QObject* receiver) {
  const std::lock_guard lock(TheLoop().mutex);
  TheLoop().receiver = receiver;
}

void FollowApplication() {
  SetReceiver(QCoreApplication::instance());
  qAddPostRoutine([] { SetReceiver(nullptr); });
}

}  // namespace

void PostToLoop(std::function<void()> action) {
  const std::lock_guard lock(TheLoop().mutex);
  if (!TheLoop().receiver) return;
  QMetaObject::invokeMethod(TheLoop().receiver, std::move(action), Qt::QueuedConnection);
}

Q_COREAPP_STARTUP_FUNCTION(FollowApplication)

}  // namespace ui
