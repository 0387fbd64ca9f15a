// The one way from background work back to a widget.
#pragma once

#include <QCoreApplication>
#include <QPointer>
#include <utility>

// Calls `job` with the object from the GUI thread's event loop, unless the object is gone by then.
// Any thread may call this; `target` must have been made while the object was known to live.
template <class T, class Job>
void PostTo(const QPointer<T>& target, Job job) {
  QMetaObject::invokeMethod(
      QCoreApplication::instance(),
      [target, job = std::move(job)]() mutable {
        if (target) job(*target);
      },
      Qt::QueuedConnection);
}
