#include "common/http/open_sockets.h"

#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>

namespace {

// Whether what hasn't been sent when the socket closes is dropped. Else the system goes on sending,
// for minutes, also when this process has died.
void DropUnsentAtClose(curl_socket_t socket, bool drop) {
  const linger at_once = {.l_onoff = drop, .l_linger = 0};
  setsockopt(socket, SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
}

}  // namespace

void OpenSockets::Watch(CURL* curl) {
  curl_easy_setopt(curl, CURLOPT_OPENSOCKETFUNCTION, Open);
  curl_easy_setopt(curl, CURLOPT_OPENSOCKETDATA, this);
  curl_easy_setopt(curl, CURLOPT_CLOSESOCKETFUNCTION, Close);
  curl_easy_setopt(curl, CURLOPT_CLOSESOCKETDATA, this);
}

// libcurl's own sockets are inherited. The mount helper, which lives as long as its drive, would
// keep the first connection open, and with it one of the sessions that the server allows.
curl_socket_t OpenSockets::Open(void* self, curlsocktype, curl_sockaddr* address) try {
  auto& sockets = static_cast<OpenSockets*>(self)->sockets_;
  sockets.reserve(sockets.size() + 1);
  const int opened = socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol);
  if (opened < 0) return opened;
  DropUnsentAtClose(opened, true);
  sockets.push_back(opened);
  return opened;
} catch (...) {  // nothing may unwind through libcurl
  return CURL_SOCKET_BAD;
}

int OpenSockets::Close(void* self, curl_socket_t socket) {
  constexpr int kLastWordsMilliseconds = 300;
  auto& sockets = *static_cast<OpenSockets*>(self);
  const bool is_first = !sockets.sockets_.empty() && sockets.sockets_.front() == socket;
  const bool listens = sockets.keeps_last_words_ && is_first;
  std::erase(sockets.sockets_, socket);
  if (std::erase(sockets.given_up_, socket) == 0) DropUnsentAtClose(socket, false);
  pollfd news = {.fd = socket, .events = POLLIN};
  if (listens) poll(&news, 1, kLastWordsMilliseconds);
  char unread[kMostWords];
  const ssize_t length = recv(socket, unread, sizeof unread, MSG_PEEK | MSG_DONTWAIT);
  sockets.server_hung_up_ = length == 0;
  if (listens && length > 0) sockets.last_words_.assign(unread, length);
  return close(socket);
}

bool OpenSockets::HaveUnreadBytes() const {
  return std::ranges::any_of(sockets_, [](curl_socket_t socket) {
    char next;
    return recv(socket, &next, 1, MSG_PEEK | MSG_DONTWAIT) > 0;
  });
}

long long OpenSockets::UnderWay() const {
  long long bytes = 0;
  for (const curl_socket_t socket : sockets_) bytes += platform::UnacknowledgedBytes(socket);
  return bytes;
}

void OpenSockets::DropUnsent() { given_up_ = sockets_; }

bool OpenSockets::EndCut(std::chrono::milliseconds unanswered) {
  bool found = false;
  for (const curl_socket_t socket : sockets_) {
    if (!platform::IsLineCut(socket, unanswered)) continue;
    given_up_.push_back(socket);
    shutdown(socket, SHUT_RDWR);
    found = true;
  }
  return found;
}

bool OpenSockets::EndStranded() {
  constexpr std::chrono::milliseconds kNever = std::chrono::hours(24 * 365);
  return address_changes_.Happened() && EndCut(kNever);
}
