// The client of the push server: one channel on which the server sends messages.
//
// On the wire it is a line protocol. The client sends the channel's name, the server answers "ok"
// once it delivers to that client, and every further line is one message. Addresses are
// "wss://host[:port]" (TLS, the certificate is checked) or, in the clear, "ws://host:port"
// and "tcp://host:port".
#pragma once

#include <string>

// All calls come on the client's one thread, and may call the client back, also to release it.
struct IPushCallback {
  virtual void Connected() = 0;
  // The channel could not be opened; `code` is libcurl's and only good for a log.
  virtual void Error(int code) = 0;
  virtual void MessageReceived(const char* text) = 0;
  // An open channel was lost. Like Error it ends the attempt: the client never reconnects itself.
  virtual void Disconnected() = 0;
  virtual const char* GetChannel() = 0;
  virtual std::string GetPushServer() = 0;

 protected:
  ~IPushCallback() = default;
};

// Thread-safe. Release and Disconnect wait for a callback that runs on another thread, so don't
// call them with a lock that the callbacks take. After them no callback comes.
struct IPush {
  virtual void Release() = 0;
  // Gives up the channel that is open, if any, and opens a new one in the background: answers 0 at
  // once (1 without a callback). The proxy, an HTTP proxy that tunnels, may be null or empty.
  virtual int Connect(IPushCallback* callback, const char* proxy_uri, const char* proxy_user,
                      const char* proxy_password) = 0;
  virtual void Disconnect() = 0;

 protected:
  ~IPush() = default;
};

// Makes a client, which has no thread until its first Connect.
void GetPushPP(IPush** out);
