#pragma once

#include <atomic>
#include <memory>

#include "common/http/curl_queue.h"
#include "common/http/query.h"
#include "common/http/query_logger.h"
#include "connectors/common/connector.h"
#include "connectors/common/ranged_read.h"
#include "connectors/common/refusals.h"

// For services that may also answer 503 when they are asked for too much.
using BusyBackoff = BackoffOn<http::kTooManyRequests, http::kServiceUnavailable>;

// A connector that speaks HTTP: it has a pool of handles, which the options "proxy" and
// "contimeout" reach, and logs its requests whole while the option "verbose" is "on". The host sets
// "unmounting" to "on" when nobody waits for the service any more: questions then end within
// seconds, and all else if that is silent; what it is too busy for fails at once.
class HttpConnector : public Connector {
 public:
  using Connector::Connector;

  AERROR SetOpt(const char* key, const char* value) override;

  // QueryWithBackoff on this connector's pool, with PrepareRequest run ahead of `builder`. A
  // time-out gives TIMEDOUT unless `transport_errors` says otherwise. After a refused sign-in
  // nothing is sent: AUTH_FAILED.
  template <class Policy = ExponentialBackoff>
  AERROR Query(const char* name, const RequestBuilder& builder,
               const StatusHandlers& class_handlers = {}, StatusHandlers exact_handlers = {},
               TransportErrors transport_errors = {}, _CURLRTN* copy = nullptr) {
    Policy policy;
    return Run(policy, name, builder, class_handlers, std::move(exact_handlers),
               std::move(transport_errors), copy);
  }

  // For builders: perform a transfer under the speed limit, bound to its open-file handle.
  _CURLRTN Download(CURLImpl& curl, RangedRead& read) const;  // adds the "Range" header
  _CURLRTN Send(CURLImpl& curl, _UPLOADCTX& body) const;

  CURLPool& pool() { return pool_; }

 protected:
  // What the service's refusals mean; null where their numbers tell. With a table, the policies of
  // the connector's requests are BusyBackoff.
  virtual const RefusalTable* refusals() const { return nullptr; }

  // Whether a success or "not found" is the service's own. A page that something on the way has put
  // in its place, such as a hotel's login, says nothing of any item: it is a time-out. Only the
  // status and the headers are here yet.
  virtual bool IsFromService(const _CURLRTN& /*answer*/) { return true; }

  // Called ahead of each attempt at a request. Anything but SUCCESS ends the query, and is its
  // result.
  virtual AERROR BeforeAttempt() { return AERROR::SUCCESS; }

  // What every request of the connector gets.
  virtual void PrepareRequest(CURLImpl& /*curl*/) {}

  // Adds the handlers that every request of the connector has, such as the one for 401. Use
  // emplace, which leaves a request's own handler in place.
  virtual void AddCommonHandlers(StatusHandlers& /*exact_handlers*/) {}

  // For the requests of Connect, which says more plainly that there is no connection: the user may
  // have mistyped the address. To a mounted drive that is an outage, as it is without these.
  static TransportErrors NoConnectionToSignIn();

  bool unmounting() const { return unmounting_; }

  bool LineMoves() const override { return pool_.line().HasJustMoved(); }
  void OnConnectTimeout(int seconds) override { pool_.SetConnectTimeout(seconds); }
  void OnProxy(const ProxySettings& proxy) override { pool_.SetProxy(proxy); }

 private:
  AERROR Run(ExponentialBackoff& policy, const char* name, const RequestBuilder& builder,
             const StatusHandlers& class_handlers, StatusHandlers exact_handlers,
             TransportErrors transport_errors, _CURLRTN* copy);

  CURLQueue<> pool_;
  const std::shared_ptr<IQueryLogger> body_log_ = std::make_shared<BodyLog>();
  std::atomic<bool> verbose_{false};
  std::atomic<bool> unmounting_{false};
};
