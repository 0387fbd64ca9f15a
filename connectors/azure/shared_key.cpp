#include "connectors/azure/shared_key.h"

#include <algorithm>
#include <map>

#include "common/crypto.h"
#include "common/rfc3339.h"
#include "common/text.h"

namespace azure_sign {
namespace {

// In the order of the published scheme.
constexpr const char* kStandardHeaders[] = {"Content-Encoding",
                                            "Content-Language",
                                            "Content-Length",
                                            "Content-MD5",
                                            "Content-Type",
                                            "Date",
                                            "If-Modified-Since",
                                            "If-Match",
                                            "If-None-Match",
                                            "If-Unmodified-Since",
                                            "Range"};

// The service's order: by letters and digits, with "_" ahead of them, as if there were no hyphens.
std::string SortKey(std::string name) {
  std::erase(name, '-');
  std::ranges::replace(name, '_', '!');
  return name;
}

std::string BuildSignatureString(const CURLImpl& curl, const std::string& resource,
                                 long long content_length) {
  CURLImpl::Headers headers = curl.headers();
  if (content_length > 0) headers["Content-Length"] = std::to_string(content_length);
  std::string text = curl.method() + "\n";
  for (const char* name : kStandardHeaders) text += headers[name] + "\n";
  std::multimap<std::string, std::string> own_headers;
  for (const auto& [name, value] : headers) {
    const std::string lower = AsciiLower(name);
    if (lower.starts_with("x-ms-")) own_headers.emplace(SortKey(lower), lower + ":" + value + "\n");
  }
  for (const auto& [key, line] : own_headers) text += line;
  text += resource;
  for (const auto& [name, value] : curl.query()) text += "\n" + name + ":" + value;
  return text;
}

}  // namespace

SharedKey::SharedKey(std::string account, std::string key) : account_(std::move(account)) {
  std::ranges::replace(key, '-', '+');
  std::ranges::replace(key, '_', '/');
  std::ranges::replace(key, '.', '=');
  key_ = Base64Decode(key).value_or("");
}

void SharedKey::Sign(CURLImpl& curl, const std::string& encoded_path, long long content_length,
                     std::time_t now) const {
  curl.AddHeader("x-ms-date", TimeToHttpDate(now));
  const std::string text =
      BuildSignatureString(curl, "/" + account_ + "/" + encoded_path, content_length);
  curl.AddHeader("Authorization",
                 "SharedKey " + account_ + ":" + Base64Encode(HmacSha256(key_, text)));
}

}  // namespace azure_sign
