#pragma once

#include <curl/curl.h>

#include <array>
#include <atomic>
#include <mutex>

// Resolved names, shared by the handles of one pool on any thread.
class SharedDnsCache {
 public:
  SharedDnsCache();
  ~SharedDnsCache();

  // Null when libcurl refused to set it up; every handle then resolves names by itself.
  CURLSH* share() const { return share_; }

  // After a failed connect the names are resolved anew, until a connection succeeds.
  void set_outdated(bool outdated) { outdated_ = outdated; }
  bool outdated() const { return outdated_; }

 private:
  static void Lock(CURL*, curl_lock_data kind, curl_lock_access, void* self);
  static void Unlock(CURL*, curl_lock_data kind, void* self);

  std::array<std::mutex, CURL_LOCK_DATA_LAST> mutexes_;
  CURLSH* share_ = nullptr;
  std::atomic<bool> outdated_ = false;
};
