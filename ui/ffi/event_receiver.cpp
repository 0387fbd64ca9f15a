#include "ui/ffi/event_receiver.h"

#include <dlfcn.h>

#include <cstring>
#include <memory>

#include "ui/log/ts_log.h"
#include "ui/state/event_loop.h"

namespace ui {

EventReceiver::EventReceiver(const char* set_target, const char* callback, void* receive)
    : receive_(receive) {
  void* scope = dlopen(nullptr, RTLD_NOW);
  if (!scope) {
    TsLog::w("ffi", "채널 A 심: process() 실패 — executable() 폴백");
    scope = RTLD_DEFAULT;
  }
  set_target_ = reinterpret_cast<void (*)(void*)>(dlsym(scope, set_target));
  shim_free_ = reinterpret_cast<void (*)(void*)>(dlsym(scope, "ts3_shim_free"));
  if (set_target_ && shim_free_) shim_callback_ = dlsym(scope, callback);
}

void* EventReceiver::open(const void* owner, Handler handler) {
  owner_ = owner;
  handler_ = std::move(handler);
  if (!hasShim()) return receive_;
  set_target_(receive_);
  return shim_callback_;
}

void EventReceiver::close(const void* owner) {
  if (owner != owner_) return;
  if (hasShim()) set_target_(nullptr);
  owner_ = nullptr;
  handler_ = nullptr;
}

void EventReceiver::post(const char* text) {
  if (!text) return;
  const std::shared_ptr<char> copy(hasShim() ? const_cast<char*>(text) : strdup(text),
                                   hasShim() ? shim_free_ : std::free);
  if (!copy) return;
  postToLoop([this, copy] {
    // A listener may close the channel, and with it the handler that is running.
    if (const Handler handler = handler_) handler(copy.get());
  });
}

}  // namespace ui
