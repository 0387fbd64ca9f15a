#include "common/http/curl_queue.h"

#include <utility>

#include "common/http/shared_dns_cache.h"

CURLPool::CURLPool() : dns_(std::make_shared<SharedDnsCache>()) {}

CURLPool::~CURLPool() = default;

std::shared_ptr<CURLImpl> CURLPool::GetCURL() {
  std::shared_ptr<CURLImpl> curl;
  ProxySettings proxy;
  {
    std::lock_guard lock(mutex_);
    proxy = proxy_;
    if (!idle_.empty()) {
      curl = std::move(idle_.back());
      idle_.pop_back();
    }
  }
  if (!curl) {
    curl = AllocCURL(connect_timeout_);
    curl->AttachSharedDns(dns_);
    curl->AttachLine(line_);
  }
  curl->SetConnectionTimeout(connect_timeout_);  // the last borrower may have set its own
  if (proxy.kind != ProxyKind::kNone) curl->SetProxy(proxy);
  return curl;
}

void CURLPool::PutCURL(std::shared_ptr<CURLImpl> curl) {
  if (!curl) return;
  if (curl->has_lost_line()) Release();
  if (!curl->reusable()) return;
  curl->Clear();
  std::lock_guard lock(mutex_);
  idle_.push_back(std::move(curl));
}

void CURLPool::Release() {
  std::vector<std::shared_ptr<CURLImpl>> closing;  // ends after the lock: closing talks to servers
  std::lock_guard lock(mutex_);
  closing.swap(idle_);
}

void CURLPool::SetProxy(ProxySettings proxy) {
  std::lock_guard lock(mutex_);
  proxy_ = std::move(proxy);
}
