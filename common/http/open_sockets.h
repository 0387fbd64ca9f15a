#pragma once

#include <curl/curl.h>

#include <chrono>
#include <vector>

// The sockets of one libcurl handle. They tell a line that is cut from a server that is slow.
class OpenSockets {
 public:
  OpenSockets() = default;
  OpenSockets(const OpenSockets&) = delete;
  OpenSockets& operator=(const OpenSockets&) = delete;

  // From now on every socket of `curl`, which must end before this object, is counted here.
  void Watch(CURL* curl);

  // Whether the server has said more than it was asked.
  bool HaveUnreadBytes() const;

  // Whether the server had ended the connection that was closed last.
  bool ServerHungUp() const { return server_hung_up_; }

  // Bytes that the handle has sent and that haven't arrived yet.
  long long UnderWay() const;

  // Ends the connections that lead nowhere (platform::IsLineCut), if there are any. libcurl then
  // sends a request that has had no answer yet over a new one.
  bool EndCut(std::chrono::milliseconds unanswered) const;

 private:
  static curl_socket_t Open(void* self, curlsocktype, curl_sockaddr* address);
  static int Close(void* self, curl_socket_t socket);

  std::vector<curl_socket_t> sockets_;
  bool server_hung_up_ = false;
};
