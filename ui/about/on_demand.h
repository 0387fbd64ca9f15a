// A result that is fetched when it is first asked for, and then kept. Event loop only.
#pragma once

#include <QPointer>

#include "ui/state/async_value.h"
#include "ui/state/state_holder.h"
#include "ui/state/task.h"

namespace ui {

template <class T>
class OnDemand : public StateHolder<AsyncValue<T>> {
 public:
  explicit OnDemand(std::function<Task<T>()> fetch) : fetch_(std::move(fetch)) {}

  // Starts the fetch, unless it has been started. Who shows the result asks after each change.
  void ask() {
    if (!run_) spawn(fetch());
  }
  // Drops the result, also one that is still to come.
  void invalidate() {
    run_.reset();
    this->setState(AsyncValue<T>());
  }

 private:
  Task<> fetch() {
    run_ = std::make_unique<QObject>();
    const QPointer current(run_.get());
    AsyncValue<T> outcome;
    try {
      T value = co_await fetch_();
      outcome = AsyncValue<T>::data(std::move(value));
    } catch (...) {
      outcome = AsyncValue<T>::failure(std::current_exception());
    }
    if (current) this->setState(std::move(outcome));
  }

  const std::function<Task<T>()> fetch_;
  std::unique_ptr<QObject> run_;
};

}  // namespace ui
