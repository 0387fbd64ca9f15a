#include "connectors/common/http_connector.h"

#include "common/http/host_call.h"
#include "common/log.h"
#include "common/text.h"

AERROR HttpConnector::SetOpt(const char* key, const char* value) {
  const bool on = EqualsIgnoreCase(OrEmpty(value), "on");
  if (EqualsIgnoreCase(OrEmpty(key), "verbose")) verbose_ = on;
  if (EqualsIgnoreCase(OrEmpty(key), "unmounting")) {
    unmounting_ = on;
    pool_.line().Abandon(on);
  }
  return Connector::SetOpt(key, value);
}

_CURLRTN HttpConnector::Download(CURLImpl& curl, RangedRead& read) const {
  if (const std::string range = read.RangeText(); !range.empty()) curl.AddHeader("Range", range);
  curl.SetSpeedLimit(speed_limit());
  return read.Perform(curl);
}

_CURLRTN HttpConnector::Send(CURLImpl& curl, _UPLOADCTX& body) const {
  curl.SetSpeedLimit(speed_limit());
  curl.BindHandle(body.handle());
  return curl.PerformPost(body);
}

TransportErrors HttpConnector::NoConnectionToSignIn() {
  return {{CURLE_SSL_CONNECT_ERROR, AERROR::RETRY},
          {CURLE_COULDNT_RESOLVE_HOST, AERROR::SERVER_NOT_FOUND},
          {CURLE_COULDNT_CONNECT, AERROR::SERVER_NOT_FOUND},
          {CURLE_REMOTE_ACCESS_DENIED, AERROR::SERVER_NOT_FOUND},
          {CURLE_GOT_NOTHING, AERROR::SERVER_NOT_FOUND}};
}

AERROR HttpConnector::Run(ExponentialBackoff& policy, const char* name,
                          const RequestBuilder& builder, const StatusHandlers& class_handlers,
                          StatusHandlers exact_handlers, TransportErrors transport_errors,
                          _CURLRTN* copy) {
  AddCommonHandlers(exact_handlers);
  transport_errors.emplace(CURLE_OPERATION_TIMEDOUT, AERROR::TIMEDOUT);
  if (verbose_) BindQueryLogger(body_log_);
  policy.GiveUpWhen([this] { return unmounting(); });
  int status = 0;                     // of the last answer
  std::optional<Refused> refusal;     // by it
  AERROR withheld = AERROR::SUCCESS;  // why the last attempt was not made
  const auto is_genuine = [&](const _CURLRTN& answer) {
    const bool is_word = answer.Succeeded() || answer.status == http::kNotFound;
    if (!is_word || IsFromService(answer)) return true;
    TS_LOG(ERROR, kLogProtocol, "%s: the answer is not the service's: %s", name,
           answer.UrlForLog().c_str());
    return false;
  };
  const auto prepared = [&](CURLImpl& curl) {
    status = 0;
    refusal.reset();
    withheld = sign_in_refused() ? AERROR::AUTH_FAILED : BeforeAttempt();
    if (withheld != AERROR::SUCCESS) throw withheld;
    PrepareRequest(curl);
    curl.CheckAnswers(is_genuine);
    _CURLRTN answer = builder(curl);
    if (refusals()) refusal = Translate(*refusals(), name, answer);
    if (answer.code == CURLE_OK) status = answer.status;
    return answer;
  };
  const AERROR result = RunQuery(pool_, policy, name, prepared, class_handlers, exact_handlers,
                                 transport_errors, copy);
  const bool is_vague = result == AERROR::FAILED || result == AERROR::CAN_NOT_MAKE;
  const bool is_busy = refusal ? *refusal == Refused::kPassesSoon : http::SaysBusy(status);
  HostCall::Current().NoteBusy(is_vague && is_busy);
  if (withheld != AERROR::SUCCESS) return withheld;
  return is_vague && refusal ? ResultOf(*refusal) : result;
}
