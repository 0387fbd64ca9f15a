// The open drives.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "browse/modules.h"
#include "browse/shim_hosts.h"
#include "browse/storage.h"
#include "browse/tsbrowse.h"

namespace tsbr {

// Held by the table of sessions and by whatever runs on it. The last holder ends the connector,
// which may be long after tsbr_close has stopped waiting.
struct Session : Storage {
  ~Session() { protocol.reset(); }  // It uses the last three.

  int64_t handle = 0;
  std::string root_id;
  int busy_count = 0;    // Under the table's lock.
  bool awaited = false;  // Under the table's lock: tsbr_close holds it and waits.
  std::atomic<bool> closing = false;
  std::shared_ptr<const ConnectorLibrary> module;
  ShimProtocolManager manager;
  ShimProtocolAuth auth;
};

// Keeps a session busy for one operation. Empty when the handle names no open session.
class SessionGuard {
 public:
  explicit SessionGuard(int64_t handle);
  SessionGuard(SessionGuard&&) = default;
  ~SessionGuard();

  explicit operator bool() const { return session_ != nullptr; }
  Session& operator*() const { return *session_; }
  Session* operator->() const { return session_.get(); }

 private:
  std::shared_ptr<Session> session_;
};

char* NoSuchSession();

// As MapAError, but knows what an expired token looks like.
tsbr_code MapSessionError(const Session& session, AERROR result);

}  // namespace tsbr
