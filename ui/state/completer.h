// A result that is not there yet: the bridge from a callback or a signal to a flow, and the way for
// several flows to share one piece of work.
#pragma once

#include <memory>
#include <optional>
#include <utility>
#include <variant>
#include <vector>

#include "ui/state/event_loop.h"
#include "ui/state/task.h"

namespace ui {

// Copies stand for the same result. The first complete() or fail() counts. Waiting flows go on from
// the event loop, never inside these calls, so they may be made from a destructor. A flow whose
// completer is never completed stays suspended, and its memory with it. Event loop only.
template <class T = void>
class Completer {
  using Stored = std::conditional_t<std::is_void_v<T>, std::monostate, T>;

 public:
  Completer() : shared_(std::make_shared<Shared>()) {}

  bool done() const { return shared_->value || shared_->error; }

  void complete(Stored value) const {
    if (done()) return;
    shared_->value.emplace(std::move(value));
    wake();
  }
  void complete() const requires std::is_void_v<T> { complete(Stored()); }
  void fail(std::exception_ptr error) const {
    if (done()) return;
    shared_->error = std::move(error);
    wake();
  }

  // Any number of flows may wait, also afterwards; each gets a copy of the result.
  Task<T> wait() const { return await(shared_); }

 private:
  struct Shared {
    std::optional<Stored> value;
    std::exception_ptr error;
    std::vector<std::coroutine_handle<>> waiting;
  };
  struct Awaiter {
    Shared* shared;

    bool await_ready() const { return shared->value || shared->error; }
    void await_suspend(std::coroutine_handle<> flow) { shared->waiting.push_back(flow); }
    void await_resume() const {}
  };

  static Task<T> await(std::shared_ptr<Shared> shared) {
    Awaiter awaiter{shared.get()};
    co_await awaiter;
    if (shared->error) std::rethrow_exception(shared->error);
    if constexpr (!std::is_void_v<T>) co_return T(*shared->value);
  }

  void wake() const {
    for (const auto flow : std::exchange(shared_->waiting, {}))
      postToLoop([flow] { flow.resume(); });
  }

  std::shared_ptr<Shared> shared_;
};

// Gives `completer` the outcome of `task`.
template <class T>
Task<> completeWith(Completer<T> completer, Task<T> task) {
  try {
    if constexpr (std::is_void_v<T>) {
      co_await task;
      completer.complete();
    } else {
      T value = co_await task;
      completer.complete(std::move(value));
    }
  } catch (...) {
    completer.fail(std::current_exception());
  }
}

}  // namespace ui
