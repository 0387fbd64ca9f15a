#pragma once

#include "common/control/server_session.h"
#include "service/pipe/messages.h"

// Tells the clients that have subscribed. Any thread of the parent; it never waits for them.
inline void PublishEvent(const JsonObject& event) {
  CZServerSession::GetInstance().Publish(event.ToText());
}
