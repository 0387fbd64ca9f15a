#pragma once

#include <atomic>
#include <memory>

// A member that is made when it is first needed, and stays from then on. Most nodes are only ever
// listed, and pay for it with one pointer. Thread-safe.
template <class T>
class Lazy {
 public:
  Lazy() = default;
  Lazy(const Lazy&) = delete;
  Lazy& operator=(const Lazy&) = delete;
  ~Lazy() { delete made_.load(); }

  // Two threads may both construct a T, of which one is dropped unused.
  template <class... Arguments>
  T& Get(Arguments&... arguments) const {
    T* made = made_;
    if (made) return *made;
    auto fresh = std::make_unique<T>(arguments...);
    return made_.compare_exchange_strong(made, fresh.get()) ? *fresh.release() : *made;
  }

  // For questions that every node is asked. Null is as good as having seen a new T under its lock.
  T* Find() const { return made_; }

 private:
  mutable std::atomic<T*> made_ = nullptr;
};
