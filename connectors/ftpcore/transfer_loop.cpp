#include "connectors/ftpcore/transfer_loop.h"

#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <new>

namespace _FTP {
namespace {

// This is also how soon a cancelled transfer ends while the server is silent.
constexpr int kLongestWaitMs = 256;

}  // namespace

TransferLoop::TransferLoop(CURL* curl) : curl_(curl), multi_(curl_multi_init()) {
  if (!multi_) throw std::bad_alloc();
}

TransferLoop::~TransferLoop() {
  // libcurl sends QUIT and would wait two minutes for a server that has gone silent.
  if (const curl_socket_t socket = Socket(); socket != CURL_SOCKET_BAD) shutdown(socket, SHUT_RD);
  curl_multi_remove_handle(multi_, curl_);
  curl_multi_cleanup(multi_);
}

CURLcode TransferLoop::Perform(const std::function<void()>& hear) {
  constexpr int kFirstWaitMs = 1;
  // The handle stays added between requests, since only then libcurl tells its socket.
  curl_multi_remove_handle(multi_, curl_);
  if (curl_multi_add_handle(multi_, curl_) != CURLM_OK) return CURLE_OUT_OF_MEMORY;
  for (int wait_ms = kFirstWaitMs;;) {
    int count = 0;
    if (curl_multi_perform(multi_, &count) != CURLM_OK) break;
    if (const CURLMsg* done = curl_multi_info_read(multi_, &count)) return done->data.result;
    if (curl_multi_poll(multi_, nullptr, 0, wait_ms, &count) != CURLM_OK) break;
    if (count > 0) hear();
    wait_ms = count > 0 ? kFirstWaitMs : std::min(4 * wait_ms, kLongestWaitMs);
  }
  curl_multi_remove_handle(multi_, curl_);
  return CURLE_OUT_OF_MEMORY;
}

void TransferLoop::AwaitRoom() const {
  fd_set to_read{}, to_write{}, unused{};
  int socket = -1;
  curl_multi_fdset(multi_, &to_read, &to_write, &unused, &socket);
  if (socket < 0) return;
  pollfd watched = {.fd = socket, .events = POLLOUT};
  poll(&watched, 1, kLongestWaitMs);
}

bool TransferLoop::HasNews() const {
  pollfd watched = {.fd = Socket(), .events = POLLIN};
  return poll(&watched, 1, 0) > 0;
}

bool TransferLoop::HasEnded() const {
  char next;
  const ssize_t length = recv(Socket(), &next, sizeof next, MSG_PEEK | MSG_DONTWAIT);
  return length == 0 || (length < 0 && errno != EAGAIN);
}

curl_socket_t TransferLoop::Socket() const {
  curl_socket_t socket = CURL_SOCKET_BAD;
  curl_easy_getinfo(curl_, CURLINFO_ACTIVESOCKET, &socket);
  return socket;
}

}  // namespace _FTP
