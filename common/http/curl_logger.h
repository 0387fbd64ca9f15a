#pragma once

#include "common/http/curl_impl.h"

// A handle that also logs each request and its answer with the time they took, secrets masked.
class CURLLogger : public CURLImpl {
 public:
  explicit CURLLogger(int connect_timeout = 30) : CURLImpl(connect_timeout) {}

 protected:
  _CURLRTN Perform(const std::string& url, WriteFunction write, void* context) override;
};

// CURLOPT_DEBUGFUNCTION: logs libcurl's own remarks and the header or command lines, without the
// secrets in them.
int CURLDebug(CURL* curl, curl_infotype kind, char* data, size_t size, void* context);
