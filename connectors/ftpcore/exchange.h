#pragma once

#include "common/http/curl_impl.h"
#include "common/http/progress.h"
#include "connectors/ftpcore/last_answer.h"
#include "connectors/ftpcore/request.h"
#include "connectors/ftpcore/settings.h"

namespace _FTP {

// One request on a libcurl handle. It sets every option that any request uses, so nothing of an
// earlier one is left over, and serves the callbacks for as long as it lives.
class Exchange {
 public:
  Exchange(CURLImpl& handle, const Settings& settings, const Request& request);
  Exchange(const Exchange&) = delete;
  Exchange& operator=(const Exchange&) = delete;
  ~Exchange();

  // To be called when the other end has done what libcurl waits for. While a session signs in that
  // gives it as long again as it has for the connection, up to two minutes in all: a distant server
  // needs some ten answers, and each may take seconds on a full line.
  void GiveTime(bool is_signed_in);

  // What came of it, given libcurl's result.
  Reply Finish(CURLcode code) const;

  long long received() const { return received_; }

  // Whether the session led nowhere and was given up.
  bool HasLeftCutLine() const { return progress_.line_cut; }

  // Whether other sessions with the server may be as dead as this one.
  bool HasLostLine() const { return progress_.line_cut || progress_.stalled; }

 private:
  template <class Value>
  void Set(CURLoption option, Value value) {
    curl_easy_setopt(curl_, option, value);
  }
  void SetTarget(const std::string& server_url);
  void SetContent();
  std::optional<long long> KnownNumber(CURLINFO what) const;
  std::optional<long long> WholeSize() const;
  std::string_view WithinRange(std::string_view bytes) const;

  static size_t Give(char* buffer, size_t size, size_t count, void* self);
  static size_t Receive(char* data, size_t size, size_t count, void* self);
  static size_t Hear(char* line, size_t size, size_t count, void* self);
  bool IsLeftBroken();
  static int Watch(void* self, curl_off_t to_receive, curl_off_t received, curl_off_t to_send,
                   curl_off_t sent);

  CURL* const curl_;
  const std::chrono::milliseconds connect_timeout_;
  const Request& request_;
  const bool ranged_;
  const CurlList commands_;
  std::optional<TransferProgress::Clock::time_point> broken_since_;
  bool is_broken_ = false;
  TransferProgress progress_;
  long long received_ = 0;
  LastAnswer answer_;
};

// Throws std::bad_alloc; null for no texts.
CurlList MakeCurlList(const std::vector<std::string>& texts);

}  // namespace _FTP
