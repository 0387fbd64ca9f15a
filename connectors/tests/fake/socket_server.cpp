#include "connectors/tests/fake/socket_server.h"

#include <sys/socket.h>
#include <unistd.h>

#include "connectors/tests/fake/http_server.h"

namespace fake {

SocketServer::SocketServer(std::function<void(int)> serve)
    : serve_(std::move(serve)),
      listener_(ListenOnLoopback(port_)),
      acceptor_(&SocketServer::AcceptAll, this) {}

SocketServer::~SocketServer() {
  shutdown(listener_, SHUT_RDWR);
  acceptor_.join();
  close(listener_);
  DropConnections();
  for (std::thread& connection : connections_) connection.join();
}

void SocketServer::DropConnections() {
  const std::lock_guard lock(mutex_);
  for (const int socket : sockets_) shutdown(socket, SHUT_RDWR);
}

void SocketServer::AcceptAll() {
  IgnoreBrokenPipesOnThisThread();  // the connections' threads inherit it
  for (int socket; (socket = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
    const std::lock_guard lock(mutex_);
    sockets_.insert(socket);
    connections_.emplace_back([this, socket] {
      serve_(socket);
      const std::lock_guard closing(mutex_);
      sockets_.erase(socket);
      close(socket);
    });
  }
}

bool ReadLine(int socket, std::string& line) {
  line.clear();
  for (char byte; read(socket, &byte, 1) == 1;) {
    if (byte == '\n') return true;
    if (byte != '\r') line += byte;
  }
  return false;
}

bool WriteAll(int socket, std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t sent = send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (sent <= 0) return false;
    bytes.remove_prefix(static_cast<size_t>(sent));
  }
  return true;
}

}  // namespace fake
