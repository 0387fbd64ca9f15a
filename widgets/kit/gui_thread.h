// Reaching widgets that may be deleted at any turn of the event loop.
#pragma once

#include <QCoreApplication>
#include <QPointer>
#include <utility>

// Runs a dialog that was made with `new`, and deletes it. If it is accepted, `read` gets it first.
// Its parent may be deleted while it is open; then it counts as rejected.
template <class Dialog, class Read>
bool RunDialog(Dialog* made, Read read) {
  const QPointer dialog(made);
  const bool accepted = dialog->exec() == Dialog::Accepted && dialog;
  if (accepted) read(*dialog);
  delete dialog;
  return accepted;
}

template <class Dialog>
bool RunDialog(Dialog* made) {
  return RunDialog(made, [](Dialog&) {});
}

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
