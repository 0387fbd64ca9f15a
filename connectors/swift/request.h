#pragma once

#include <functional>
#include <string>

#include "common/http/curl_impl.h"

namespace SWIFT {

// A request to the storage. Nothing in it is percent-encoded yet, except in headers.
struct Request {
  const char* method;
  std::string path;
  CURLImpl::Arguments query = {};
  CURLImpl::Headers headers = {};
  std::string body = {};   // of a PUT
  bool only_asks = false;  // see CURLImpl::OnlyAsk
};

// Sends a request under a name for the log. FILE_NOT_FOUND for 404. `answer` may be null; it is
// filled after a refusal too.
using Asker = std::function<AERROR(const char* name, const Request& request, _CURLRTN* answer)>;

// Makes a request mean the object itself: not the segments that a manifest lists, nor what a link
// points to.
inline CURLImpl::Arguments ObjectItself() {
  return {{"multipart-manifest", "get"}, {"symlink", "get"}};
}

// For an answer on the strength of which something is deleted or replaced: no outdated replica may
// give it.
inline CURLImpl::Headers Newest() { return {{"X-Newest", "true"}}; }

// For where 404 does not mean the item that the host has asked about.
inline AERROR NotFoundAsFailure(AERROR result) {
  return result == AERROR::FILE_NOT_FOUND ? AERROR::FAILED : result;
}

}  // namespace SWIFT
