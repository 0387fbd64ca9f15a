#pragma once

#include <string>

#include "common/http/proxy.h"

inline constexpr int kUsualProxyPort = 1080;

// The proxy that http_proxy, https_proxy, all_proxy and no_proxy, in small letters or in capitals,
// name for a request or a web socket. It is of the kind kNone, kHttp or kSocks5, has a port, and
// its host has neither a scheme nor brackets.
ProxySettings ProxyFromEnvironment(const std::string& url);
