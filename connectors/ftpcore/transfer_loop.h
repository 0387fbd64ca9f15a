#pragma once

#include <curl/curl.h>

#include <functional>

namespace _FTP {

// Runs the requests of one handle, as curl_easy_perform would, but without its pauses: when an FTP
// server answers very quickly, libcurl 7.88 has a next step to take and yet waits up to a second on
// the wrong socket. Owns the handle's connection, and must end before the handle does.
class TransferLoop {
 public:
  // Throws std::bad_alloc.
  explicit TransferLoop(CURL* curl);
  TransferLoop(const TransferLoop&) = delete;
  TransferLoop& operator=(const TransferLoop&) = delete;
  // Closes the connection without waiting for the server's last answer.
  ~TransferLoop();

  // `hear` is called when the other end has done something that libcurl waits for: it has
  // accepted the connection, sent something, or taken more.
  CURLcode Perform(const std::function<void()>& hear);

  // Until the system takes more of what is sent over SSH, for a quarter of a second at the most. An
  // upload's answers are left unread until then, so waiting for these alone would be none.
  void AwaitRoom() const;

  bool IsConnected() const { return Socket() != CURL_SOCKET_BAD; }

  // Whether the server has sent something, or hung up, since the last request.
  bool HasNews() const;

  // Whether the connection is over, and with it the session.
  bool HasEnded() const;

 private:
  curl_socket_t Socket() const;

  CURL* const curl_;
  CURLM* const multi_;
};

}  // namespace _FTP
