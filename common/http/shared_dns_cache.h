#pragma once

#include <curl/curl.h>

#include <array>
#include <mutex>

// Resolved names, shared by the handles of one pool on any thread.
class SharedDnsCache {
 public:
  SharedDnsCache();
  ~SharedDnsCache();

  // Null when libcurl refused to set it up; every handle then resolves names by itself.
  CURLSH* share() const { return share_; }

 private:
  static void Lock(CURL*, curl_lock_data kind, curl_lock_access, void* self);
  static void Unlock(CURL*, curl_lock_data kind, void* self);

  std::array<std::mutex, CURL_LOCK_DATA_LAST> mutexes_;
  CURLSH* share_ = nullptr;
};
