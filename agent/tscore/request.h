#pragma once

#include <string>

#include "agent/tscore/tscore.h"
#include "common/http/curl_impl.h"

inline constexpr char kLogAccount[] = "[TSCORE    ]";
inline constexpr char kProductWord[] = "Tessara3";

// One request to the account service, with the headers that all of them carry. The log gets its
// name and status only: forms and answers hold passwords and tokens.
class TSCore::Request {
 public:
  // An empty token is left out.
  Request(const Host& host, const char* name, const std::string& url, const std::string& token);

  CURLImpl& curl() { return curl_; }
  // Describes this device, in the query or in the form.
  void AddCommonForm();

  // Their results are those that tscore.h lists.
  AERROR Get() { return Judge(curl_.PerformGet()); }
  AERROR PostForm();
  AERROR Send(const char* method, const JsonObject& body);
  AERROR Delete();

  const _CURLRTN& answer() const { return answer_; }
  const JsonObject& json() const { return json_; }  // Null when the answer is no JSON.

 private:
  AERROR Judge(_CURLRTN answer);

  const char* const name_;
  CURLImpl curl_;
  _CURLRTN answer_;
  JsonObject json_;
};
