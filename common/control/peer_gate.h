#pragma once

#include <poll.h>

#include <list>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "platform/loopback.h"
#include "platform/unique_fd.h"
#include "platform/wakeup.h"

// Stands between loopback ports, which every local account can reach, and ZeroMQ's private sockets.
// It passes on the bytes of connections that this process's user or root has made and that begin as
// a ZeroMQ client's do, and closes the others. ZeroMQ can do neither itself: by the time it hands
// over a message, the sender's socket may be gone, and with it the knowledge whose it was; and what
// begins otherwise it reads as the protocol's first version, in which a web page can write requests
// by having the user's browser submit a form.
class PeerGate {
 public:
  struct Entrance {
    platform::UniqueFd listener;
    std::unique_ptr<platform::PrivateSocket> inner;  // Sealed and listening.
  };

  // Serves them on one thread of its own until it is destroyed.
  explicit PeerGate(std::vector<Entrance> entrances);
  // Passes on what the inner side has already written, as far as the clients take it at once.
  ~PeerGate();

 private:
  // One end of a relayed connection, with the bytes that it has not taken yet.
  struct End {
    platform::UniqueFd socket;
    std::string unsent;
  };
  struct Connection {
    const Entrance& entrance;
    End outer;
    End inner;  // Without a socket until the client is admitted.
  };

  void Run();
  // False when the process is out of descriptors.
  bool AcceptWaiting(const Entrance& entrance);
  // False when the connection is over.
  static bool Serve(Connection& connection);
  static bool Admit(Connection& connection);
  static pollfd Interest(const End& end, const End& other);
  // Moves bytes until one side would block. False when the connection is over.
  static bool Pump(End& from, End& to);

  const std::vector<Entrance> entrances_;
  const platform::Wakeup stop_;
  std::list<Connection> connections_;
  std::thread thread_;
};
