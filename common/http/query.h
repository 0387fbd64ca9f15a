#pragma once

#include <functional>
#include <map>
#include <type_traits>
#include <utility>

#include "common/aerror.h"
#include "common/http/backoff.h"
#include "common/http/curl_queue.h"
#include "common/http/curl_result.h"
#include "common/http/http_status.h"

// Sets up one attempt on a cleared handle and performs it.
using RequestBuilder = std::function<_CURLRTN(CURLImpl&)>;

// What an answer means: a function of it, or a fixed result.
class StatusHandler {
 public:
  StatusHandler(AERROR result) : function_([result](_CURLRTN&) { return result; }) {}
  template <class Function>
  requires std::is_invocable_r_v<AERROR, Function&, _CURLRTN&> &&
      (!std::is_same_v<Function, StatusHandler>)StatusHandler(Function function)
      : function_(std::move(function)) {}

  AERROR operator()(_CURLRTN& answer) const { return function_(answer); }

 private:
  std::function<AERROR(_CURLRTN&)> function_;
};

using StatusHandlers = std::map<int, StatusHandler>;
using TransportErrors = std::map<int, AERROR>;  // by libcurl result

// QueryWithBackoff with a policy object of the caller's.
AERROR RunQuery(CURLPool& pool, ExponentialBackoff& policy, const char* name,
                const RequestBuilder& builder, const StatusHandlers& class_handlers,
                const StatusHandlers& exact_handlers, const TransportErrors& transport_errors,
                _CURLRTN* copy);

// The one request loop. Each pass borrows a handle, runs `builder`, and decides in this order:
//
//   1. The transfer failed: its entry in `transport_errors`, else FAILED. Never repeated. But RETRY
//      for a lost answer to a change that only the caller may repeat.
//   2. `Policy` retries the status: wait and start again; FAILED when its attempts are used up.
//      Some are RETRY instead (see CURLImpl::LeaveRepeatingToCaller).
//   3. The exact handler of the status, else that of http::kAnyStatus, else the class handler
//      (http::k2xx, ...). Its result is the call's, but RETRY starts the next pass at once, which
//      is how pages and parts are sent. FAILED after five 401s in a row, or 4 GiB.
//   4. No handler: SUCCESS for a status below 300, else FAILED. A redirect that was not followed
//      has neither stored nor delivered anything.
//
// A refusal is TIMEDOUT when an earlier pass may have carried the change out (see
// _CURLRTN::repeated): the host looks.
//
// Anything thrown gives FAILED. `copy` receives the last pass's result; `name` is for the log.
//
//   QueryWithBackoff<BackoffOn<429, 503>>(pool, "Probe", [&](CURLImpl& curl) {
//     curl.SetURL(url);
//     return curl.PerformHead();
//   }, {{http::k2xx, read_size}}, {{http::kNotFound, AERROR::FILE_NOT_FOUND}});
template <class Policy = ExponentialBackoff>
AERROR QueryWithBackoff(CURLPool& pool, const char* name, const RequestBuilder& builder,
                        const StatusHandlers& class_handlers = {},
                        const StatusHandlers& exact_handlers = {},
                        const TransportErrors& transport_errors = {}, _CURLRTN* copy = nullptr) {
  Policy policy;
  return RunQuery(pool, policy, name, builder, class_handlers, exact_handlers, transport_errors,
                  copy);
}
