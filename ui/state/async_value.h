// The state of something that has to be fetched.
#pragma once

#include <exception>
#include <optional>
#include <utility>

namespace ui {

// Starts as loading. A value may stand beside `loading` or `error`: the last one that was known.
template <class T>
struct AsyncValue {
  static AsyncValue data(T value) { return {false, std::move(value), nullptr}; }
  static AsyncValue failure(std::exception_ptr error, std::optional<T> last = std::nullopt) {
    return {false, std::move(last), std::move(error)};
  }

  bool loading = true;
  std::optional<T> value;
  std::exception_ptr error;
};

// Loading again, while the old value or error stays on the screen.
template <class T>
AsyncValue<T> tsRefreshing(AsyncValue<T> previous) {
  previous.loading = true;
  return previous;
}

}  // namespace ui
