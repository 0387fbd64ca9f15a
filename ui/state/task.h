// Flows that wait without holding up the event loop. The rules for writing one are in ui/README.md.
#pragma once

#include <QCoro/QCoroTask>
#include <QPointer>
#include <QString>
#include <exception>
#include <functional>

namespace ui {

template <class T = void>
using Task = QCoro::Task<T>;

// Lets a flow run on by itself. What it throws goes to the handler below, where a Task that is
// merely dropped would swallow it.
void spawn(Task<> flow);

template <class T>
void spawn(Task<T> flow) {
  spawn([](Task<T> awaited) -> Task<> { co_await awaited; }(std::move(flow)));
}

// One for the process. Without one, such an error is a Qt warning.
void setUnhandledErrorHandler(std::function<void(std::exception_ptr)> handler);

// The text of whatever was thrown, a result code included; empty for no error.
QString errorText(const std::exception_ptr& error);

// A task that has its result already.
template <class T>
Task<T> readyTask(T value) {
  co_return std::move(value);
}
inline Task<> readyTask() { co_return; }

}  // namespace ui
