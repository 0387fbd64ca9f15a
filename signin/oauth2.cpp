#include "signin/oauth2.h"

#include "common/http/curl_impl.h"
#include "common/text.h"
#include "signin/redirect_listener.h"

OAuth2Impl::OAuth2Impl(std::string base) : base_(std::move(base)) {}

OAuth2Impl::~OAuth2Impl() = default;

std::string OAuth2Impl::ToJson() { return record_.ToJson().ToText(); }

bool OAuth2Impl::FromJson(const char* json) {
  const auto sign_in = JsonObject::Parse(OrEmpty(json));
  return sign_in && record_.Read(*sign_in);
}

bool OAuth2Impl::AddArgs(const char* name, const char* value) {
  record_.args[OrEmpty(name)] = OrEmpty(value);
  return true;
}

bool OAuth2Impl::RemoveArgs(const char* name) { return record_.args.erase(OrEmpty(name)); }

bool OAuth2Impl::AddCustomArgs(const char* name, const char* value) {
  record_.cargs[OrEmpty(name)] = OrEmpty(value);
  return true;
}

bool OAuth2Impl::RemoveCustomArgs(const char* name) { return record_.cargs.erase(OrEmpty(name)); }

void OAuth2Impl::ClearCustomArgs() { record_.cargs.clear(); }

void OAuth2Impl::SetURL(URL_TYPE type, const char* address) {
  constexpr const char* kSlots[] = {"auth", "token", "logout", "req"};
  if (type >= URL_AUTH && type <= URL_REQUEST_TOKEN)
    record_.urls[kSlots[type - URL_AUTH]] = OrEmpty(address);
}

void OAuth2Impl::SetParam(const char* name, const char* value) {
  record_.params[OrEmpty(name)] = OrEmpty(value);
}

void OAuth2Impl::SetHeader(const char* name, const char* value) {
  record_.headers[OrEmpty(name)] = OrEmpty(value);
}

AERROR OAuth2Impl::GetResult(const char* name, char* buffer, int* length) {
  if (!length) return AERROR::INVALID_PARAMETER;
  const auto found = record_.results.find(OrEmpty(name));
  if (found == record_.results.end()) return AERROR::AUTH_KEY_NOT_FOUND;
  const int capacity = std::exchange(*length, static_cast<int>(found->second.size()));
  if (!buffer || capacity < *length) return AERROR::INSUFFICIENT_BUFFER;
  found->second.copy(buffer, found->second.size());
  return AERROR::SUCCESS;
}

AERROR OAuth2Impl::SetResult(const char* name, const char* value) {
  record_.results[OrEmpty(name)] = OrEmpty(value);
  return AERROR::SUCCESS;
}

void OAuth2Impl::SetProxy(QNetworkProxy proxy) { proxy_ = proxy; }

void OAuth2Impl::ApplyProxy(CURLImpl& request) const {
  const bool http = proxy_.type() == QNetworkProxy::HttpProxy;
  if (!http && proxy_.type() != QNetworkProxy::Socks5Proxy) return;
  request.SetProxy({http ? ProxyKind::kHttpTunnel : ProxyKind::kSocks5,
                    proxy_.hostName().toStdString(), proxy_.port(), proxy_.user().toStdString(),
                    proxy_.password().toStdString()});
}

std::string OAuth2Impl::Address(const char* slot, const char* below_base) const {
  if (const auto set = record_.urls.find(slot); set != record_.urls.end()) return set->second;
  if (base_.empty()) return {};
  return base_ + (base_.ends_with('/') ? "" : "/") + below_base;
}

std::string OAuth2Impl::WithParameters(const std::string& address) const {
  if (record_.args.empty() && record_.cargs.empty()) return address;
  return address + "?" + WriteParameters(record_.args, record_.cargs);
}

std::string OAuth2Impl::GetFullURL() {
  const std::string address = Address("auth", "authorize");
  return address.empty() ? address : WithParameters(address);
}
