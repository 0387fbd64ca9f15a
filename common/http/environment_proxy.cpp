#include "common/http/environment_proxy.h"

#include <fnmatch.h>

#include <algorithm>
#include <cstdlib>

#include "common/text.h"
#include "common/url.h"

namespace {

std::string Variable(const std::string& name) {
  const std::string value = Trimmed(OrEmpty(std::getenv(name.c_str())));
  return value.empty() ? Trimmed(OrEmpty(std::getenv(AsciiUpper(name).c_str()))) : value;
}

std::string WithoutBrackets(const std::string& host) {
  return host.starts_with('[') && host.ends_with(']') ? host.substr(1, host.size() - 2) : host;
}

// An entry stands for its subdomains too, and may hold "*".
bool IsExempt(const std::string& host) {
  const auto matches = [&host](const std::string& pattern) {
    return fnmatch(pattern.c_str(), host.c_str(), 0) == 0;
  };
  return std::ranges::any_of(tokenize(Variable("no_proxy"), ','), [&](const std::string& written) {
    std::string entry = WithoutBrackets(AsciiLower(Trimmed(written)));
    if (entry.starts_with('.')) entry.erase(0, 1);
    return !entry.empty() && (matches(entry) || matches("*." + entry));
  });
}

}  // namespace

ProxySettings ProxyFromEnvironment(const std::string& url) {
  const UrlParts server = SplitUrl(url);
  const bool secure = server.scheme == "https" || server.scheme == "wss";
  std::string address = Variable(secure ? "https_proxy" : "http_proxy");
  if (address.empty()) address = Variable("all_proxy");
  if (address.empty() || IsExempt(WithoutBrackets(server.host))) return {};
  const UrlParts proxy = SplitUrl(address);
  return {proxy.scheme.starts_with("socks") ? ProxyKind::kSocks5 : ProxyKind::kHttp,
          WithoutBrackets(proxy.host),
          static_cast<int>(ParseInteger(proxy.written_port).value_or(kUsualProxyPort)), proxy.user,
          proxy.password};
}
