// Where a drive's items lie on its server. An item's id is its path below the drive's base path:
// "/Documents/a b.txt", not encoded and without a final slash. The root's id is empty.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace WEBDAV {

// How a request names the item that another is to become.
enum class Destination { kUrl, kOpenUrl, kPath };

class Address {
 public:
  Address() = default;
  // `url` as the user entered it: its path is taken literally, so "%20" there is no blank. A port
  // that is the scheme's own is left out, as servers do not always know themselves by it.
  explicit Address(std::string_view url);

  // The same for a path that was entered as browsers show it, "%40" for "@". Nothing when there is
  // no difference.
  std::optional<Address> Decoded() const;

  bool IsHttps() const { return origin_.starts_with("https://"); }

  // The URL of an item, and that URL without scheme and host. Neither ends in a slash.
  std::string UrlOf(std::string_view id) const { return origin_ + PathOf(id); }
  std::string PathOf(std::string_view id) const;
  // kOpenUrl: with "http", by which a proxy that ends the drive's TLS may speak to the server.
  std::string DestinationOf(std::string_view id, Destination form) const;

  // The id for an href of the server's, a path or a whole URL. Nothing when it lies outside the
  // base path, as where a proxy on the way changes paths.
  std::optional<std::string> IdOf(std::string_view href) const;

 private:
  std::string origin_;     // Scheme, host and port.
  std::string base_path_;  // Not encoded, without a final slash.
};

// How many names lie between the root and the item; nothing when one of them is "." or "..", which
// would lead somewhere else.
std::optional<int> DepthOf(std::string_view id);

// The id of `name` in `folder`; nothing when the two don't make one.
std::optional<std::string> ChildId(std::string_view folder, std::string_view name);

}  // namespace WEBDAV
