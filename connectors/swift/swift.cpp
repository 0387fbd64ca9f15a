// Options, and the making of a request.
#include "connectors/swift/swift.h"

#include <cstdlib>

#include "common/log.h"
#include "common/text.h"
#include "common/text_result.h"
#include "connectors/common/endpoints.h"
#include "connectors/common/options.h"

namespace SWIFT {
namespace {

// Files of this size or more go up in segments of this size. The variable spares tests a gigabyte.
long long SegmentSize() {
  constexpr long long kUsual = 1LL << 30;
  const long long chosen = ParseInteger(OrEmpty(std::getenv("TS_SWIFT_SEGMENT_SIZE"))).value_or(0);
  return chosen > 0 ? chosen : kUsual;
}

// How the storage addresses of a provider begin who refuses the query for the used space.
std::string UsageRefusingProvider() {
  return Endpoint("swift_without_usage", TESSARA_SWIFT_WITHOUT_USAGE);
}

}  // namespace

Swift::Swift(IProtocolManager* manager, const ConnectorInfo& info, std::string fixed_auth_url)
    : HttpConnector(manager, info),
      type_(info.types),
      auth_url_fixed_(!fixed_auth_url.empty()),
      usage_refusing_provider_(UsageRefusingProvider()),
      segment_size_(SegmentSize()),
      session_(std::bind_front(&Swift::GetAuthToken, this)),
      usage_(std::bind_front(&Swift::FetchUsage, this)),
      segments_(std::bind_front(&Swift::Ask, this)) {
  session_.set_credentials({std::move(fixed_auth_url), {}, {}});
}

AERROR Swift::GetUserInfo(char* buf, int* len) { return CopyText(type_, buf, len); }

AERROR Swift::SetOpt(const char* key, const char* value) {
  if (value && EqualsIgnoreCase(OrEmpty(key), "connect_info")) return TakeConnectInfo(value);
  return HttpConnector::SetOpt(key, value);
}

AERROR Swift::TakeConnectInfo(const char* text) try {
  const JsonObject info(text);
  session_.set_credentials(
      {info.GetObject("data/url"), info.GetObject("data/user"), info.GetObject("data/pwd")});
  return AERROR::SUCCESS;
} catch (AERROR) {
  return AERROR::FAILED;
}

void Swift::OnOption(const std::string& key, const std::string& value) {
  if (key == "allow_move") allow_move_ = EqualsIgnoreCase(value, "true");
  if (key == "root_path") root_path_ = value;

  Credentials credentials = session_.credentials();
  if (key == "url") credentials.auth_url = value;
  if (key == "username") credentials.user = value;
  if (key == "password") credentials.key = value;
  session_.set_credentials(std::move(credentials));
}

void Swift::OnOptionField(const std::string& name, JsonObject& entry) {
  if (name == "enable_move_folder") allow_move_ = BoolValue(entry);
  if (name == "process_subdir") process_subdir_ = BoolValue(entry);
}

// Most storages name a transaction in every answer. Any says "201", "202" or "204" to a change,
// where a page says "200".
bool Swift::IsFromService(const _CURLRTN& answer) {
  const bool is_storage_asked = answer.handle->headers().contains(kTokenHeader);
  if (!is_storage_asked) return true;
  if (!answer.Header("X-Trans-Id").empty()) return names_transactions_ = true;
  const std::string method = answer.Info(CURLINFO_EFFECTIVE_METHOD);
  const bool only_asks = method == "GET" || method == "HEAD";
  return !names_transactions_ && (only_asks || answer.status != http::kOk);
}

void Swift::PrepareRequest(CURLImpl& curl) {
  curl.SetRedirects(CURLImpl::Redirects::kSameHost);  // key and token travel in plain headers
  curl.SetDecoding(false);
  curl.AddHeader("Accept-Encoding", "identity");
  curl.AddHeader("Content-Type", "");  // libcurl's own would be stored as the object's
  // "a/../b" is an object of its own, and must not be taken for "b".
  curl_easy_setopt(curl.GetCURL(), CURLOPT_PATH_AS_IS, 1L);
}

void Swift::AddCommonHandlers(StatusHandlers& exact_handlers) {
  exact_handlers.emplace(http::kUnauthorized, [this](_CURLRTN& answer) {
    const AERROR renewed = session_.Replace(answer.handle->headers().at(kTokenHeader));
    return renewed == AERROR::SUCCESS ? AERROR::RETRY : renewed;
  });
}

void Swift::Prepare(CURLImpl& curl, const Request& request) const {
  const Grant grant = session_.grant();
  curl.SetURL(grant.storage_url + "/" + URLEncode(request.path, /*encode_slash=*/false));
  curl.SetRequest(request.method);
  if (request.only_asks) curl.OnlyAsk();
  curl.AddHeader(kTokenHeader, grant.token);
  for (const auto& [name, value] : request.query) curl.AddQuery(name, value);
  for (const auto& [name, value] : request.headers) curl.AddHeader(name, value);
}

AERROR Swift::Ask(const char* name, const Request& request, _CURLRTN* answer) {
  const auto ask = [&](CURLImpl& curl) {
    Prepare(curl, request);
    if (curl.method() == "HEAD") return curl.PerformHead();
    return curl.method() == "PUT" ? curl.PerformPost(request.body) : curl.PerformGet();
  };
  return Query<Backoff>(name, ask, {}, {{http::kNotFound, AERROR::FILE_NOT_FOUND}}, {}, answer);
}

}  // namespace SWIFT
