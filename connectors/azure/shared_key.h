#pragma once

#include <ctime>
#include <string>

#include "common/http/curl_impl.h"

namespace azure_sign {

// A storage account's name and key, with which every request is signed.
class SharedKey {
 public:
  SharedKey() = default;
  // `key` is Base64, in either alphabet. With an unreadable one the service refuses every request.
  SharedKey(std::string account, std::string key);

  const std::string& account() const { return account_; }

  // Adds "x-ms-date" and "Authorization". The signature covers the handle's method, headers and
  // query arguments, so nothing of these may change afterwards. `encoded_path` is the URL's,
  // without its first "/"; `content_length` is the body's; `now` the time on the service's clock.
  void Sign(CURLImpl& curl, const std::string& encoded_path, long long content_length,
            std::time_t now = std::time(nullptr)) const;

 private:
  std::string account_;
  std::string key_;
};

}  // namespace azure_sign
