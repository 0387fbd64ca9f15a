#pragma once

#include <utility>

// Runs a function when the scope is left, by whatever way.
template <class Function>
class [[nodiscard]] ScopeExit {
 public:
  explicit ScopeExit(Function function) : function_(std::move(function)) {}
  ScopeExit(const ScopeExit&) = delete;
  ScopeExit& operator=(const ScopeExit&) = delete;
  ~ScopeExit() {
    if (armed_) function_();
  }

  void Cancel() { armed_ = false; }

 private:
  Function function_;
  bool armed_ = true;
};
