#pragma once

#include <string>

// The parts of an address as libcurl, which makes the requests, understands them. All are empty
// when it is no address.
struct UrlParts {
  std::string scheme;  // In small letters; "https" when the address names none.
  std::string host;    // In small letters; a numeric one in one way, however it was spelt.
  std::string written_port;
  std::string port;            // The written one, else the scheme's own.
  std::string user, password;  // Decoded.
};

UrlParts SplitUrl(const std::string& url);

// Of the address to which `location`, perhaps a relative one, leads from `url`.
UrlParts SplitRedirect(const std::string& url, const std::string& location);
