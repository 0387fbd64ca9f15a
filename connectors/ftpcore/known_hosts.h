#pragma once

#include <curl/curl.h>

#include <string>

namespace _FTP {

// Trust on first use for one SSH server: its key is recorded at the first contact, and any other
// is refused from then on. Each host and port has a file of its own, because libcurl records keys
// without the port.
class KnownHost {
 public:
  explicit KnownHost(const std::string& url);

  const std::string& file() const { return file_; }

  // Makes `curl`, which must not outlive this object, check the server's key. False when there is
  // no place to record it.
  [[nodiscard]] bool Guard(CURL* curl);

  // Whether the server has shown the right key since the last Forget. Only then does the sign-in
  // follow: a stranger is sent nothing.
  bool has_met() const { return has_met_; }
  void Forget() { has_met_ = false; }

 private:
  static int Judge(CURL*, const curl_khkey* known, const curl_khkey* found, curl_khmatch match,
                   void* self);

  std::string file_;
  bool has_met_ = false;
};

}  // namespace _FTP
