// The events that the application posts to its windows.
#pragma once

#include <QEvent>

#include "common/aerror.h"
#include "platform/export.h"

// The ids between and after these two, up to 6, are the host's own.
enum TSAppEvent : int { TSAPP_SHOW = 0, TSAPP_QUIT = 5, TSAPP_LAST = 6 };

// The same number in the library and in its host.
TS_VISIBLE QEvent::Type TSEventType(TSAppEvent id);

// Id 0 carries a bool, the others an AERROR.
template <class E, E id, class T>
class TSEvent : public QEvent {
 public:
  explicit TSEvent(T value = {}) : QEvent(registeredType()), value_(value) {}

  static Type registeredType() { return TSEventType(id); }
  T value() const { return value_; }

 private:
  T value_;
};

using TSShowEvent = TSEvent<TSAppEvent, TSAPP_SHOW, bool>;
using TSQuitEvent = TSEvent<TSAppEvent, TSAPP_QUIT, AERROR>;
