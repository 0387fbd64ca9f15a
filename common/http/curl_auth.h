#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "common/http/curl_impl.h"
#include "common/json_object.h"

// Signs requests with the headers and query arguments that it keeps, first of all "Authorization":
// scheme, a blank, token. Any thread may sign while another one sets a new token.
class CURLAuth {
 public:
  CURLAuth(const std::string& token, std::string scheme);
  CURLAuth(JsonObject& sign_in, std::string scheme);
  virtual ~CURLAuth() = default;

  // Takes "/results/access_token"; a sign-in without one changes nothing.
  virtual void SetAuth(JsonObject& sign_in);
  virtual void SetAuth(const std::string& token);

  virtual void SignAuthentication(CURLImpl& curl);
  void SignAuthentication(CURLImpl* curl) { SignAuthentication(*curl); }
  void SignAuthentication(const std::shared_ptr<CURLImpl>& curl) { SignAuthentication(*curl); }

  void AddHeader(const std::string& name, std::string value);
  void AddArg(const std::string& name, std::string value);
  void ClearHeaders();
  void ClearArgs();

 private:
  const std::string scheme_;
  std::mutex mutex_;
  CURLImpl::Headers headers_;
  CURLImpl::Arguments arguments_;
};
