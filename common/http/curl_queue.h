#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "common/http/curl_impl.h"
#include "common/http/proxy.h"

// The request handles of one connector, and with them its open connections. It grows as needed:
// one thread may hold several handles. Every call may come from any thread.
class CURLPool {
 public:
  CURLPool();
  virtual ~CURLPool();

  // The handle returned last, whose connection is the most likely to be alive, or a new one.
  std::shared_ptr<CURLImpl> GetCURL();
  // One that has lost its line takes the idle ones along, or each would have to find it out.
  void PutCURL(std::shared_ptr<CURLImpl> curl);

  // Closes the idle handles.
  void Release();

  void SetConnectTimeout(int seconds) { connect_timeout_ = seconds; }  // 30 at first
  void SetProxy(ProxySettings proxy);

  ServerLine& line() const { return *line_; }

 protected:
  virtual std::shared_ptr<CURLImpl> AllocCURL(int connect_timeout) = 0;

 private:
  const std::shared_ptr<SharedDnsCache> dns_;
  const std::shared_ptr<ServerLine> line_ = std::make_shared<ServerLine>();
  std::atomic<int> connect_timeout_{30};
  std::mutex mutex_;
  std::vector<std::shared_ptr<CURLImpl>> idle_;
  ProxySettings proxy_;
};

// A pool of handles of the class T.
template <class T = CURLImpl>
class CURLQueue : public CURLPool {
 protected:
  std::shared_ptr<CURLImpl> AllocCURL(int connect_timeout) override {
    return std::make_shared<T>(connect_timeout);
  }
};

// Borrows a handle until the end of the scope.
class AutoPutCURL {
 public:
  explicit AutoPutCURL(CURLPool& pool) : pool_(pool), curl_(pool.GetCURL()) {}
  AutoPutCURL(const AutoPutCURL&) = delete;
  AutoPutCURL& operator=(const AutoPutCURL&) = delete;
  ~AutoPutCURL() { pool_.PutCURL(std::move(curl_)); }

  CURLImpl& operator*() const { return *curl_; }
  CURLImpl* operator->() const { return curl_.get(); }

 private:
  CURLPool& pool_;
  std::shared_ptr<CURLImpl> curl_;
};
