#pragma once

#include <functional>
#include <mutex>
#include <set>
#include <string>
#include <thread>
#include <vector>

namespace fake {

// A TCP server on 127.0.0.1 with a thread for each connection, for what is not plain HTTP.
class SocketServer {
 public:
  // `serve` gets the connected socket, which is closed when it returns.
  explicit SocketServer(std::function<void(int socket)> serve);
  ~SocketServer();

  int port() const { return port_; }
  void DropConnections();

 private:
  void AcceptAll();

  const std::function<void(int)> serve_;
  int port_ = 0;
  const int listener_;
  std::mutex mutex_;
  std::set<int> sockets_;
  std::vector<std::thread> connections_;
  std::thread acceptor_;
};

// One line without its ending; false when the connection ends first. Reads no byte beyond it.
bool ReadLine(int socket, std::string& line);
bool WriteAll(int socket, std::string_view bytes);

}  // namespace fake
