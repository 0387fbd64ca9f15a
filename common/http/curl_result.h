#pragma once

#include <curl/curl.h>

#include <memory>
#include <string>
#include <string_view>

#include "common/json_object.h"

class CURLImpl;

// The most that is collected of one answer; more ends the request (CURLE_FILESIZE_EXCEEDED). A few
// hundred packed bytes can unfold to gigabytes.
inline constexpr size_t kMostCollectedBytes = 64 << 20;
// The same for an answer that is read as it arrives.
inline constexpr size_t kMostAnswerBytes = 256 << 20;

// The outcome of one performed request. Copies share the body and the header text.
struct _CURLRTN {
  CURLcode code = CURLE_OK;  // CURLE_OK: an answer arrived whole, whatever its status
  std::string error;         // libcurl's detail for `code`; may be empty
  int status = 0;            // of the last answer, when redirects were followed
  // A change, but no DELETE, went out twice: a kept connection ended without an answer, or that
  // left open what came of it. What this one says may only mean that the first was carried out.
  bool repeated = false;
  std::shared_ptr<const std::string> body;
  std::shared_ptr<const std::string> headers;  // the last answer's block, status line first
  double upload_speed = 0;                     // bytes per second
  double download_speed = 0;
  // The handle that performed the request. Valid inside a handler or a request logger only.
  CURLImpl* handle = nullptr;

  // An answer with a 2xx status arrived whole.
  bool Succeeded() const;

  // The server was out of reach, or the line broke before its answer had arrived whole.
  bool IsCutOff() const;

  std::string_view Body() const;

  // The body as JSON. Throws JSON_PARSE_FAILED, which the request engine turns into FAILED.
  JsonObject Json() const;

  // The value of a response header, named in any capitals; empty when it is absent.
  std::string Header(std::string_view name) const;

  // A text that libcurl knows about the transfer, such as CURLINFO_EFFECTIVE_URL. Needs `handle`.
  std::string Info(CURLINFO kind) const;

  // The address that gave the answer, without its secrets. Needs `handle`.
  std::string UrlForLog() const;
};

// The value of the last line called `name` (any capitals) in a header block, without the blanks
// around it; empty when there is none.
std::string FindHeader(std::string_view block, std::string_view name);
