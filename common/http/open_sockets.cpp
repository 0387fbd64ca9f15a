#include "common/http/open_sockets.h"

#include <netdb.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "common/log.h"
#include "common/text.h"
#include "common/trust.h"

namespace {

// Whether what hasn't been sent when the socket closes is dropped. Else the system goes on sending,
// for minutes, also when this process has died.
void DropUnsentAtClose(curl_socket_t socket, bool drop) {
  const linger at_once = {.l_onoff = drop, .l_linger = 0};
  setsockopt(socket, SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
}

// Empty when it isn't connected.
std::string PeerAddress(curl_socket_t socket) {
  sockaddr_storage peer{};
  socklen_t length = sizeof peer;
  char address[NI_MAXHOST] = {};
  auto* const generic = reinterpret_cast<sockaddr*>(&peer);
  if (getpeername(socket, generic, &length) == 0)
    getnameinfo(generic, length, address, sizeof address, nullptr, 0, NI_NUMERICHOST);
  return address;
}

ino_t Inode(curl_socket_t socket) {
  struct stat status {};
  return fstat(socket, &status) == 0 ? status.st_ino : 0;
}

}  // namespace

void OpenSockets::Watch(CURL* curl) {
  curl_ = curl;
  curl_easy_setopt(curl, CURLOPT_OPENSOCKETFUNCTION, Open);
  curl_easy_setopt(curl, CURLOPT_OPENSOCKETDATA, this);
  curl_easy_setopt(curl, CURLOPT_SOCKOPTFUNCTION, Accept);
  curl_easy_setopt(curl, CURLOPT_SOCKOPTDATA, this);
  curl_easy_setopt(curl, CURLOPT_CLOSESOCKETFUNCTION, Close);
  curl_easy_setopt(curl, CURLOPT_CLOSESOCKETDATA, this);
}

// libcurl's own sockets are inherited. The mount helper, which lives as long as its drive, would
// keep the first connection open, and with it one of the sessions that the server allows.
curl_socket_t OpenSockets::Open(void* self, curlsocktype, curl_sockaddr* address) try {
  auto& own = *static_cast<OpenSockets*>(self);
  auto& sockets = own.Present();
  const bool is_for_transfer =
      own.has_transfers_ && std::ranges::any_of(sockets, [](const Socket& socket) {
        return !PeerAddress(socket.number).empty();
      });
  const char* url = nullptr;
  curl_easy_getinfo(own.curl_, CURLINFO_EFFECTIVE_URL, &url);
  // libcurl then tries the name's next address.
  if (!is_for_transfer && !MaySendSecretsTo(address->addr, OrEmpty(url))) return CURL_SOCKET_BAD;
  sockets.reserve(sockets.size() + 1);
  const int opened = socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol);
  if (opened < 0) return opened;
  DropUnsentAtClose(opened, true);
  sockets.push_back({opened, Inode(opened)});
  return opened;
} catch (...) {  // nothing may unwind through libcurl
  return CURL_SOCKET_BAD;
}

int OpenSockets::Accept(void* self, curl_socket_t socket, curlsocktype purpose) try {
  if (purpose != CURLSOCKTYPE_ACCEPT) return CURL_SOCKOPT_OK;
  auto& sockets = *static_cast<OpenSockets*>(self);
  const std::string peer = PeerAddress(socket);
  const bool is_server = !peer.empty() && peer == PeerAddress(sockets.Present().at(0).number);
  sockets.met_stranger_ = !is_server;
  if (!is_server) {
    TS_LOG(WARNING, kLogProtocol, "somebody else than the server has connected from [%s]",
           peer.c_str());
    return CURL_SOCKOPT_ERROR;
  }
  sockets.sockets_.push_back({socket, Inode(socket)});
  DropUnsentAtClose(socket, false);  // It has this from the socket that listened.
  return CURL_SOCKOPT_OK;
} catch (...) {
  return CURL_SOCKOPT_ERROR;
}

int OpenSockets::Close(void* self, curl_socket_t socket) {
  constexpr int kLastWordsMilliseconds = 300;
  auto& sockets = *static_cast<OpenSockets*>(self);
  auto& present = sockets.Present();
  const auto known = std::ranges::find(present, socket, &Socket::number);
  const bool is_known = known != present.end();
  const bool listens = sockets.keeps_last_words_ && is_known && known == present.begin();
  if (!is_known || !known->is_given_up) DropUnsentAtClose(socket, false);
  if (is_known) present.erase(known);
  pollfd news = {.fd = socket, .events = POLLIN};
  if (listens) poll(&news, 1, kLastWordsMilliseconds);
  char unread[kMostWords];
  const ssize_t length = recv(socket, unread, sizeof unread, MSG_PEEK | MSG_DONTWAIT);
  sockets.server_hung_up_ = length == 0 || (length < 0 && errno != EAGAIN);
  if (listens && length > 0) sockets.last_words_.assign(unread, length);
  return close(socket);
}

std::vector<OpenSockets::Socket>& OpenSockets::Present() {
  std::erase_if(sockets_, [](const Socket& s) { return Inode(s.number) != s.inode; });
  return sockets_;
}

bool OpenSockets::HaveUnreadBytes() {
  return std::ranges::any_of(Present(), [](const Socket& socket) {
    char next;
    return recv(socket.number, &next, 1, MSG_PEEK | MSG_DONTWAIT) > 0;
  });
}

bool OpenSockets::HaveBroken() {
  return std::ranges::any_of(Present(), [](const Socket& socket) {
    pollfd errors = {.fd = socket.number, .events = 0};
    return poll(&errors, 1, 0) > 0 && errors.revents & POLLERR;
  });
}

long long OpenSockets::UnderWay() {
  long long bytes = 0;
  for (const Socket& socket : Present()) bytes += platform::UnacknowledgedBytes(socket.number);
  return bytes;
}

long long OpenSockets::Unsent() {
  long long bytes = 0;
  for (const Socket& socket : Present()) bytes += platform::UnsentBytes(socket.number);
  return bytes;
}

void OpenSockets::GiveUp(Socket& socket) {
  socket.is_given_up = true;
  DropUnsentAtClose(socket.number, true);
}

void OpenSockets::DropUnsent() {
  for (Socket& socket : Present()) GiveUp(socket);
}

bool OpenSockets::EndCut(std::chrono::milliseconds unanswered) {
  bool found = false;
  for (Socket& socket : Present()) {
    if (!platform::IsLineCut(socket.number, unanswered)) continue;
    GiveUp(socket);
    shutdown(socket.number, SHUT_RDWR);
    found = true;
  }
  return found;
}

bool OpenSockets::EndStranded() {
  constexpr std::chrono::milliseconds kNever = std::chrono::hours(24 * 365);
  return address_changes_.Happened() && EndCut(kNever);
}
