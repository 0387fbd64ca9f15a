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
    if (!run_) Spawn(Fetch());
  }
  // Drops the result, also one that is still to come.
  void invalidate() {
    run_.reset();
    this->SetState(AsyncValue<T>());
  }

 private:
  Task<> Fetch() {
    run_ = std::make_unique<QObject>();
    const QPointer current(run_.get());
    AsyncValue<T> outcome;
    try {
      T value = co_await fetch_();
      outcome = AsyncValue<T>::Data(std::move(value));
    } catch (...) {
      outcome = AsyncValue<T>::Failure(std::current_exception());
    }
    if (current) this->SetState(std::move(outcome));
  }

  const std::function<Task<T>()> fetch_;
  std::unique_ptr<QObject> run_;
};

}  // namespace ui
