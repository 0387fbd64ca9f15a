#include "connectors/webdav/address.h"

#include <algorithm>

#include "common/http/curl_impl.h"
#include "common/path.h"
#include "common/text.h"
#include "connectors/common/item_path.h"

namespace WEBDAV {
namespace {

constexpr std::string_view kSchemeEnd = "://";

size_t PathStart(std::string_view url) {
  const size_t scheme = url.find(kSchemeEnd);
  const size_t host = scheme < url.find('/') ? scheme + kSchemeEnd.size() : 0;
  return std::min(url.find('/', host), url.size());
}

std::string WithoutSpareSlashes(std::string_view path) {
  std::string plain = remove_duplicated_slashes(path);
  if (plain.ends_with('/')) plain.pop_back();
  return plain;
}

}  // namespace

Address::Address(std::string_view url)
    : origin_(url.substr(0, PathStart(url))),
      base_path_(WithoutSpareSlashes(url.substr(PathStart(url)))) {
  const std::string_view port = IsHttps() ? ":443" : ":80";
  if (origin_.ends_with(port)) origin_.resize(origin_.size() - port.size());
}

std::optional<Address> Address::Decoded() const {
  const Address decoded(origin_ + CURLImpl::Unescape(base_path_));
  return decoded.base_path_ == base_path_ ? std::nullopt : std::optional(decoded);
}

std::string Address::PathOf(std::string_view id) const {
  return EncodePath(base_path_) + EncodePath(id);
}

std::string Address::DestinationOf(std::string_view id, Destination form) const {
  if (form == Destination::kPath) return PathOf(id);
  const bool opens = form == Destination::kOpenUrl && IsHttps();
  return opens ? "http" + UrlOf(id).substr(std::string_view("https").size()) : UrlOf(id);
}

std::optional<std::string> Address::IdOf(std::string_view href) const {
  if (href.starts_with("http://") || href.starts_with("https://")) {
    href.remove_prefix(PathStart(href));
  }
  const std::string path = WithoutSpareSlashes(CURLImpl::Unescape(href));
  const std::string id = path.substr(std::min(base_path_.size(), path.size()));
  // Some servers change its capitals.
  const bool inside = EqualsIgnoreCase(path.substr(0, path.size() - id.size()), base_path_) &&
                      (id.empty() || id.starts_with('/'));
  return inside ? std::optional(id) : std::nullopt;
}

std::optional<int> DepthOf(std::string_view id) {
  int depth = 0;
  for (const std::string& name : tokenize(id, '/')) {
    if (name.empty()) continue;
    if (!IsPlainName(name)) return std::nullopt;
    ++depth;
  }
  return depth;
}

std::optional<std::string> ChildId(std::string_view folder, std::string_view name) {
  if (!DepthOf(folder) || !IsPlainName(name)) return std::nullopt;
  return JoinPath(folder, name);
}

}  // namespace WEBDAV
