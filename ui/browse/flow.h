// How the browser's flows end with it. Its objects are made and destroyed together (browser.h), and
// each wait for the world outside goes through whileAlive. So no flow goes on once they are gone,
// and none has to look after a wait whether its object still exists.
#pragma once

#include "ui/state/completer.h"
#include "ui/state/worker.h"

namespace ui {

// The outcome of `task`; never one when `owner` has gone by then.
template <class T>
Task<T> whileAlive(QPointer<const QObject> owner, Task<T> task) {
  std::exception_ptr error;
  try {
    if constexpr (std::is_void_v<T>) {
      co_await task;
      if (owner) co_return;
    } else {
      T value = co_await task;
      if (owner) co_return value;
    }
  } catch (...) {
    error = std::current_exception();
  }
  if (owner) std::rethrow_exception(error);
  const Completer<T> never;
  co_return co_await never.wait();
}

// A Task can't have an exception_ptr itself as its value.
struct Thrown {
  operator std::exception_ptr() const { return error; }
  std::exception_ptr error;
};

// What `task` threw, or null: for flows that wait again after a failure, which a handler can't.
template <class T>
Task<Thrown> errorOf(Task<T> task) {
  Thrown thrown;
  try {
    co_await task;
  } catch (...) {
    thrown.error = std::current_exception();
  }
  co_return thrown;
}

}  // namespace ui
