#include "common/http/query.h"

#include <chrono>

#include "common/http/host_call.h"
#include "common/http/query_logger.h"
#include "common/log.h"
#include "common/scope_exit.h"
#include "common/text.h"

namespace {

// A service that rejects every fresh token would otherwise be asked for ever.
constexpr int kMostUnauthorizedInARow = 5;

// So would one whose pages don't end. Five million files take fewer; the answers to a file's parts
// hardly count.
constexpr unsigned long long kMostBytesOfAllPages = 4ull << 30;

LOGLEVEL LevelOf(AERROR result) {
  return result == AERROR::SUCCESS ? LOGLEVEL::DEBUG : LOGLEVEL::ERROR;
}

// Whether this answer to a change leaves open if it has been carried out: a gateway gives it up,
// say. A service that tells when to come back has not taken it.
bool IsOutcomeOpen(const CURLImpl& curl, const _CURLRTN& answer) {
  switch (answer.status) {
    case http::kInternalServerError:
    case http::kBadGateway:
    case http::kGatewayTimeout:
      return curl.IsChange();
    case http::kServiceUnavailable:
      return curl.IsChange() && answer.Header("Retry-After").empty();
    default:
      return false;
  }
}

// One call of the request loop.
struct Query {
  AERROR Run(CURLPool& pool, const RequestBuilder& builder, _CURLRTN* copy);

  AERROR OnTransportError(const _CURLRTN& answer) const;
  void LogAnswer(CURLImpl& curl, _CURLRTN& answer, std::chrono::nanoseconds took) const;
  AERROR BackOff(const _CURLRTN& answer);
  AERROR OnStatus(_CURLRTN& answer) const;

  const char* name;
  ExponentialBackoff& policy;
  const StatusHandlers& class_handlers;
  const StatusHandlers& exact_handlers;
  const TransportErrors& transport_errors;
  // Held for the whole call: a handler that runs a request of its own unbinds the thread's.
  const std::shared_ptr<IQueryLogger> logger = GetQueryLogger();
};

AERROR Query::Run(CURLPool& pool, const RequestBuilder& builder, _CURLRTN* copy) {
  const ExponentialBackoff fresh_policy = policy;
  int unauthorized = 0;
  unsigned long long received = 0;
  bool may_be_done = false;  // By an earlier pass.
  while (true) {
    if (HostCall::Current().is_in_haste() && pool.line().IsBusy()) {
      TS_LOG(MESSAGE, kLogProtocol, "%s >> not sent: the service has asked for a pause", name);
      return AERROR::RETRY;
    }
    const AutoPutCURL curl(pool);
    if (HostCall::Current().has_look()) curl->LeaveRepeatingToCaller();
    const auto begun = std::chrono::steady_clock::now();
    _CURLRTN answer = builder(*curl);
    const bool is_open = IsOutcomeOpen(*curl, answer);
    answer.repeated |= may_be_done && !is_open;
    if (copy) {
      *copy = answer;
      copy->handle = nullptr;
    }
    if (answer.code == CURLE_GOT_NOTHING && curl->IsSentOnce()) return AERROR::RETRY;
    if (answer.code != CURLE_OK) return OnTransportError(answer);
    LogAnswer(*curl, answer, std::chrono::steady_clock::now() - begun);

    const bool is_busy = policy.IsBackoffCode(answer.status);
    if (answer.Succeeded() && !is_busy && !curl->progress().only_asks)
      HostCall::Current().EndLook();
    const AERROR result = is_busy ? BackOff(answer) : OnStatus(answer);
    const bool calls_for_repeat =
        is_busy || answer.status == http::kTooManyRequests || (is_open && result == AERROR::RETRY);
    if (curl->caller_repeats() && calls_for_repeat) return result;
    if (result == AERROR::SUCCESS || (result != AERROR::RETRY && !answer.repeated)) return result;
    if (result != AERROR::RETRY) {
      TS_LOG(WARNING, kLogProtocol, "%s >> sent twice; the first may have been carried out", name);
      return AERROR::TIMEDOUT;
    }
    // Who handles an answer knows what it means. What has arrived is a part, and the next is
    // another request.
    may_be_done |= answer.repeated || (is_busy && is_open);
    if (answer.Succeeded()) may_be_done = false;
    if (answer.Succeeded() && !is_busy) policy = fresh_policy;

    received += answer.Body().size();
    if (received > kMostBytesOfAllPages) {
      TS_LOG(ERROR, kLogProtocol, "%s >> the pages don't end", name);
      return AERROR::FAILED;
    }
    unauthorized = answer.status == http::kUnauthorized ? unauthorized + 1 : 0;
    if (unauthorized == kMostUnauthorizedInARow) {
      TS_LOG(ERROR, kLogProtocol, "%s >> HTTP 401 %d times in a row", name, unauthorized);
      return AERROR::FAILED;
    }
  }
}

AERROR Query::OnTransportError(const _CURLRTN& answer) const {
  const char* text = curl_easy_strerror(answer.code);
  if (const auto known = transport_errors.find(answer.code); known != transport_errors.end()) {
    TS_LOG(DEBUG, kLogProtocol, "%s >> %s(%d) treat as %s", name, text, answer.code,
           GetAERRORA(known->second));
    return known->second;
  }
  TS_LOG(ERROR, kLogProtocol, "%s >> %s(%d) : %s", name, text, answer.code,
         answer.error.empty() ? "(no errorbuffer detail)" : answer.error.c_str());
  return AERROR::FAILED;
}

void Query::LogAnswer(CURLImpl& curl, _CURLRTN& answer, std::chrono::nanoseconds took) const {
  if (LogEnabled(LOGLEVEL::MESSAGE)) {
    curl_off_t lookup_us = 0;
    long connections = 0;
    curl_easy_getinfo(curl.GetCURL(), CURLINFO_NAMELOOKUP_TIME_T, &lookup_us);
    curl_easy_getinfo(curl.GetCURL(), CURLINFO_NUM_CONNECTS, &connections);
    TS_LOG(MESSAGE, kLogProtocol, "%s >> %s %s (%dms, %u bytes) >> %d : %s (dns=%lldus, conns=%ld)",
           name, answer.Info(CURLINFO_SCHEME).c_str(),
           answer.Info(CURLINFO_EFFECTIVE_METHOD).c_str(),
           static_cast<int>(took / std::chrono::milliseconds(1)),
           static_cast<unsigned>(answer.Body().size()), answer.status, answer.UrlForLog().c_str(),
           static_cast<long long>(lookup_us), connections);
  }
  if (logger) logger->DoLog(name, answer);
}

// A cancelled request only cuts the wait short: its next pass then ends with the code that the
// caller expects of a cancellation, and sends nothing.
AERROR Query::BackOff(const _CURLRTN& answer) {
  if (!policy.IsAvaliable()) {
    TS_LOG(ERROR, kLogProtocol, "%s >> No more backoff", name);
    return AERROR::FAILED;
  }
  TS_LOG(MESSAGE, kLogProtocol, "%s >> %d time(s) backoff left", name, policy.GetLeft());
  const auto told =
      policy.Granted(std::chrono::seconds(ParseInteger(answer.Header("Retry-After")).value_or(0)));
  if (told > policy.NextPause()) {
    answer.handle->progress().line->NoteBusy(RetryPause(told));
    if (HostCall::Current().is_in_haste()) return AERROR::RETRY;
  }
  const AERROR result = policy.Backoff([&answer] { return answer.handle->progress().Cancelled(); },
                                       told, answer.handle->caller_repeats());
  TS_LOG(DEBUG, kLogProtocol, "%s >> %s", name,
         result == AERROR::RETRY ? "Backoff done. Retry" : "Backoff returns error");
  return result;
}

AERROR Query::OnStatus(_CURLRTN& answer) const {
  const int status = answer.status;
  for (const int key : {status, http::kAnyStatus}) {
    const auto handler = exact_handlers.find(key);
    if (handler == exact_handlers.end()) continue;
    const AERROR result = handler->second(answer);
    if (result == AERROR::RETRY) return result;
    TS_LOG_AT(LevelOf(result), kLogProtocol, "%s >> ON HTTP%s %d : %s(0x%08X)", name,
              key == http::kAnyStatus ? "(for any code)" : "", status, GetAERRORA(result), result);
    return result;
  }

  const auto handler = class_handlers.find(http::ClassOf(status));
  if (handler != class_handlers.end()) {
    const AERROR result = handler->second(answer);
    if (result == AERROR::RETRY) return result;
    TS_LOG_AT(LevelOf(result), kLogProtocol, "%s >> ON HTTP RANGE %d(%d) : %s(0x%08X)", name,
              handler->first, status, GetAERRORA(result), result);
    return result;
  }

  if (status < http::k3xx) return AERROR::SUCCESS;
  TS_LOG(ERROR, kLogProtocol, "%s >> HTTP %d", name, status);
  return AERROR::FAILED;
}

}  // namespace

AERROR RunQuery(CURLPool& pool, ExponentialBackoff& policy, const char* name,
                const RequestBuilder& builder, const StatusHandlers& class_handlers,
                const StatusHandlers& exact_handlers, const TransportErrors& transport_errors,
                _CURLRTN* copy) {
  const ScopeExit unbind([] { BindQueryLogger(nullptr); });
  if (!builder) return AERROR::INVALID_PARAMETER;
  if (!name || !*name) name = "QueryWithBackoff";
  try {
    return Query{name, policy, class_handlers, exact_handlers, transport_errors}.Run(pool, builder,
                                                                                     copy);
  } catch (...) {
    TS_LOG(ERROR, kLogProtocol, "%s >> Exception", name);
    return AERROR::FAILED;
  }
}
