// Channel B: the mount service's events. While it is open, the requests of Ts3ApiBindings
// (bindings.h) work from any thread. Event loop only.
#pragma once

#include <QObject>
#include <memory>

#include "ui/ffi/channel_support.h"
#include "ui/state/task.h"

namespace ui {

struct FsEvent {
  QString cmd;     // Never empty.
  QString method;  // Of its "data"; empty when it has none.
  JsonObject raw;
};

class FsChannelException : public ChannelException {
 public:
  explicit FsChannelException(QString message, std::optional<int> rc = std::nullopt)
      : ChannelException("FsChannelException", std::move(message), rc) {}
};

class FsChannel : public QObject {
  Q_OBJECT

 public:
  // Waits without a limit until the service answers. Throws FsChannelException or the loader's
  // exception. The start-up gate calls it.
  virtual Task<> init() = 0;

  // For good: no event comes after the call, and an `init` that still waits fails. A second call
  // does nothing.
  virtual Task<> shutdown() = 0;

 signals:
  void received(const ui::FsEvent& event);
};

// The channel through libts3api. A flow that is under way keeps it alive.
std::shared_ptr<FsChannel> newFfiFsChannel();

}  // namespace ui
