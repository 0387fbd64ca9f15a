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

Loop& theLoop() {
  static Loop* const loop = new Loop;
  return *loop;
}

void setReceiver(QObject* receiver) {
  const std::lock_guard lock(theLoop().mutex);
  theLoop().receiver = receiver;
}

void followApplication() {
  setReceiver(QCoreApplication::instance());
  qAddPostRoutine([] { setReceiver(nullptr); });
}

}  // namespace

void postToLoop(std::function<void()> action) {
  const std::lock_guard lock(theLoop().mutex);
  if (!theLoop().receiver) return;
  QMetaObject::invokeMethod(theLoop().receiver, std::move(action), Qt::QueuedConnection);
}

Q_COREAPP_STARTUP_FUNCTION(followApplication)

}  // namespace ui
