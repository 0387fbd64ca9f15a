// libpush: one web socket to the push service. It neither reconnects nor reads the messages.
//
// An object belongs to the thread that made it, which must run a Qt event loop. Every operation and
// every callback runs there.
#pragma once

#include "common/aerror.h"
#include "common/ref_object.h"
#include "platform/export.h"
#include "platform/logger.h"

class QObject;

// platform/push.h is another client, with another protocol.
namespace vivovoz {

// None of these may call `Release`: the socket is still at work when they return.
struct IPushCallback {
  virtual void Connected() = 0;
  // One of the SOCK_ codes. It may also follow `Disconnected`.
  virtual void Error(AERROR code) = 0;
  // UTF-8, valid during the call.
  virtual void MessageReceived(const char* text) = 0;
  // Once for each attempt that fails or connection that ends, unless `Close` has ended it.
  virtual void Disconnected() = 0;
  // Appended to the server's address.
  virtual const char* GetToken() = 0;

 protected:
  ~IPushCallback() = default;
};

struct IPush : IRefObject {
  // Starts to open the socket; the callback, which stays the caller's, tells how that went. FAILED
  // for an empty token. An object connects once.
  virtual AERROR Connect(IPushCallback* callback) = 0;
  // One text frame. FAILED, with nothing queued, while the socket is not open.
  virtual AERROR Send(const char* text) = 0;
  virtual void Close() = 0;

 protected:
  ~IPush() = default;
};

}  // namespace vivovoz

// Makes a vivovoz::IPush, which uses the application's proxy as it stands now. False without `out`.
TS_EXPORT bool GetPush(QObject* parent, void** out);

TS_EXPORT bool Push_BindLogger(ILog* logger);
TS_EXPORT void Push_UnbindLogger();
