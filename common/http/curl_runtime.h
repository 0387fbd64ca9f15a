// What all libcurl handles of this module have in common.
#pragma once

#include <curl/curl.h>

#include <string>

// Initialises libcurl at the first call.
void StartCurlOnce();

// Logs libcurl's version and features at the first call that finds a logger bound.
void LogCurlRuntimeInfoOnce();

// Seconds that a resolved name is kept: DNS_CACHE_TIMEOUT of the service's settings, else 900.
long DnsCacheTimeout();

// The PEM text of the authorities in the bundle's enciphered resource file; empty without one.
std::string ReadBundledAuthorities();

// CURLOPT_SSL_CTX_FUNCTION: also trusts those.
CURLcode AddBundledAuthorities(CURL* curl, void* ssl_context, void* unused);
