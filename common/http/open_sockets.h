#pragma once

#include <curl/curl.h>
#include <sys/types.h>

#include <algorithm>
#include <chrono>
#include <string>
#include <utility>
#include <vector>

#include "platform/tcp_state.h"

// The sockets of one libcurl handle. They tell a line that is cut from a server that is slow. One
// that the other end opens, as an FTP server does in active mode, is taken only from the address to
// which the first one leads.
class OpenSockets {
 public:
  OpenSockets() = default;
  OpenSockets(const OpenSockets&) = delete;
  OpenSockets& operator=(const OpenSockets&) = delete;

  // From now on every socket of `curl`, which must end before this object, is counted here. It
  // leads only to whom common/trust.h believes.
  void Watch(CURL* curl);

  // For FTP: what is opened beside an open connection is for a transfer, on a port that its server
  // has just named, whoever holds that.
  void ExpectTransfers() { has_transfers_ = true; }

  // Whether the server has said more than it was asked.
  bool HaveUnreadBytes();

  // Whether the server had ended the connection that was closed last.
  bool ServerHungUp() const { return server_hung_up_; }

  // For FTP, whose server ends a transfer first and says on the first connection why, when libcurl
  // has already left: keeps what is unread there when that closes, and waits for it for a moment.
  void KeepLastWords(bool on) {
    keeps_last_words_ = on;
    last_words_.clear();
    last_words_.reserve(kMostWords);  // Nothing may unwind through libcurl.
  }
  const std::string& last_words() const { return last_words_; }

  // Whether a transfer has ended, since the last question, by somebody else's connection.
  bool MetStranger() { return std::exchange(met_stranger_, false); }

  // Whether one of them has been reset. libcurl hears that only where it reads or writes next.
  bool HaveBroken();

  // Bytes that the handle has sent and that haven't arrived yet.
  long long UnderWay();

  // Of those, the ones that have not even left this computer.
  long long Unsent();

  // For a transfer that is given up: what hasn't arrived when its connections close never does. A
  // server that got the rest of an upload later would store it over the next one.
  void DropUnsent();

  // Ends the connections that lead nowhere (platform::IsLineCut), if there are any, and
  // drops what they haven't sent. libcurl then sends a request that has had no answer yet over a
  // new one.
  bool EndCut(std::chrono::milliseconds unanswered);

  // Before a request: the same for connections that a change of network has cut off since the last
  // one. What went out over them would be missed only ten seconds later.
  bool EndStranded();

  // Whether one of them is cut off by a change of network, and a new one would lead there again.
  bool HaveNewWay() { return std::ranges::any_of(Present(), platform::HasNewWay, &Socket::number); }

 private:
  static constexpr size_t kMostWords = 512;

  // libcurl closes some without a word, such as one that never got its connection, and the number
  // may go to somebody else's.
  struct Socket {
    curl_socket_t number;
    ino_t inode;
    bool is_given_up = false;
  };

  static curl_socket_t Open(void* self, curlsocktype, curl_sockaddr* address);
  static int Accept(void* self, curl_socket_t socket, curlsocktype purpose);
  static int Close(void* self, curl_socket_t socket);
  std::vector<Socket>& Present();  // Those that are still open.
  static void GiveUp(Socket& socket);

  CURL* curl_ = nullptr;
  bool has_transfers_ = false;
  std::vector<Socket> sockets_;
  bool met_stranger_ = false;
  platform::AddressChanges address_changes_;
  bool server_hung_up_ = false;
  bool keeps_last_words_ = false;
  std::string last_words_;
};
