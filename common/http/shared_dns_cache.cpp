#include "common/http/shared_dns_cache.h"

#include "common/http/curl_runtime.h"

SharedDnsCache::SharedDnsCache() {
  StartCurlOnce();
  share_ = curl_share_init();
  const bool ready = share_ && curl_share_setopt(share_, CURLSHOPT_USERDATA, this) == CURLSHE_OK &&
                     curl_share_setopt(share_, CURLSHOPT_LOCKFUNC, Lock) == CURLSHE_OK &&
                     curl_share_setopt(share_, CURLSHOPT_UNLOCKFUNC, Unlock) == CURLSHE_OK &&
                     curl_share_setopt(share_, CURLSHOPT_SHARE, CURL_LOCK_DATA_DNS) == CURLSHE_OK;
  if (!ready) {
    curl_share_cleanup(share_);
    share_ = nullptr;
  }
}

SharedDnsCache::~SharedDnsCache() { curl_share_cleanup(share_); }

void SharedDnsCache::Lock(CURL*, curl_lock_data kind, curl_lock_access, void* self) {
  static_cast<SharedDnsCache*>(self)->mutexes_[kind].lock();
}

void SharedDnsCache::Unlock(CURL*, curl_lock_data kind, void* self) {
  static_cast<SharedDnsCache*>(self)->mutexes_[kind].unlock();
}
