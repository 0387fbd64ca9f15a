// A web socket that follows the interface's proxy route. Event loop only.
#pragma once

#include <memory>

#include "ui/net/proxy_route.h"

namespace ui {

// Destroying it closes it.
class AppWebSocket {
 public:
  virtual ~AppWebSocket() = default;

  // The next message, a binary one read as UTF-8; none is missed between two calls. Nothing once
  // the socket is closed; throws HttpException when it was cut off.
  virtual Task<std::optional<QString>> next() = 0;
  virtual void close() = 0;
};

// Throws HttpException (http_types.h), at the latest after 30 s.
Task<std::shared_ptr<AppWebSocket>> openAppWebSocket(AppProxyRoute route, QUrl address);

}  // namespace ui
