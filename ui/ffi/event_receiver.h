#pragma once

#include <functional>
#include <string_view>

namespace ui {

// Brings a client library's events from its thread onto the event loop. The library frees a text
// when its callback returns, so the application host's shim copies it; in a process without the
// shim, the receiver does. There is one for each library, and it is never destroyed: a callback may
// still be running when its registration ends.
class EventReceiver {
 public:
  using Handler = std::function<void(std::string_view text)>;

  // The names of the shim's exports. `receive` is a function of the library's callback type that
  // does nothing but call post().
  EventReceiver(const char* set_target, const char* callback, void* receive);

  bool hasShim() const { return shim_callback_ != nullptr; }

  // From now on `handler` gets the events, in place of an earlier one. Gives the callback that is
  // to be handed to the library. Event loop only, as is close().
  void* open(const void* owner, Handler handler);
  // Does nothing when another owner has opened it since.
  void close(const void* owner);

  // Any thread.
  void post(const char* text);

 private:
  void* const receive_;
  void (*set_target_)(void* target) = nullptr;
  void (*shim_free_)(void* copy) = nullptr;
  void* shim_callback_ = nullptr;
  const void* owner_ = nullptr;
  Handler handler_;
};

}  // namespace ui
