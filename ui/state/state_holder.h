// Shared state of the interface: an immutable snapshot and one signal. Event loop only.
#pragma once

#include <QObject>
#include <concepts>
#include <memory>
#include <utility>

namespace ui {

// The signal of every holder; a template can't have one of its own.
class Observable : public QObject {
  Q_OBJECT

 public:
  using QObject::QObject;

  // Calls `observer`, a function or a method of `owner`, after each change while that QObject
  // lives.
  template <class Owner, class Observer>
  QMetaObject::Connection watch(Owner* owner, Observer observer) const {
    return connect(this, &Observable::changed, owner, std::move(observer));
  }

  // The same, and once at once.
  template <class Owner, class Observer>
  QMetaObject::Connection follow(Owner* owner, Observer observer) const {
    auto connection = watch(owner, observer);
    if constexpr (std::is_member_function_pointer_v<Observer>) {
      (owner->*observer)();
    } else {
      observer();
    }
    return connection;
  }

 signals:
  void changed();
};

// The base of a controller. Only the controller replaces its state. Where states can be compared,
// an equal one is no change. (A std::vector claims that it can, so its elements must.)
template <class State>
class StateHolder : public Observable {
 public:
  explicit StateHolder(State initial = State())
      : state_(std::make_shared<const State>(std::move(initial))) {}

  // Valid until the next change: across a co_await or a command, keep a snapshot() or a copy.
  const State& state() const { return *state_; }
  std::shared_ptr<const State> snapshot() const { return state_; }

 protected:
  void setState(State next) {
    if constexpr (std::equality_comparable<State>) {
      if (next == *state_) return;
    }
    // Who is reading the old state further up the stack may go on while the observers run.
    const auto previous = std::exchange(state_, std::make_shared<const State>(std::move(next)));
    emit changed();
  }

  // Replaces the state by a copy that `edit(State&)` has changed.
  template <class Edit>
  void update(Edit edit) {
    State next = *state_;
    edit(next);
    setState(std::move(next));
  }

 private:
  std::shared_ptr<const State> state_;
};

// A holder without rules. Hand it as a const StateHolder<T>& to those who only read it.
template <class T>
class Value : public StateHolder<T> {
 public:
  using StateHolder<T>::StateHolder;
  void set(T value) { this->setState(std::move(value)); }
};

}  // namespace ui
