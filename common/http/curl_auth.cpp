#include "common/http/curl_auth.h"

#include <utility>

CURLAuth::CURLAuth(const std::string& token, std::string scheme) : scheme_(std::move(scheme)) {
  CURLAuth::SetAuth(token);
}

CURLAuth::CURLAuth(JsonObject& sign_in, std::string scheme) : scheme_(std::move(scheme)) {
  CURLAuth::SetAuth(sign_in);
}

void CURLAuth::SetAuth(JsonObject& sign_in) {
  constexpr char kTokenPath[] = "/results/access_token";
  if (!sign_in.HasObject(kTokenPath)) return;
  const std::string token = sign_in.GetObject(kTokenPath);
  CURLAuth::SetAuth(token);
}

void CURLAuth::SetAuth(const std::string& token) {
  AddHeader("Authorization", scheme_ + " " + token);
}

void CURLAuth::SignAuthentication(CURLImpl& curl) {
  std::lock_guard lock(mutex_);
  for (const auto& [name, value] : arguments_) curl.AddQuery(name, value);
  for (const auto& [name, value] : headers_) curl.AddHeader(name, value);
}

void CURLAuth::AddHeader(const std::string& name, std::string value) {
  std::lock_guard lock(mutex_);
  headers_[name] = std::move(value);
}

void CURLAuth::AddArg(const std::string& name, std::string value) {
  std::lock_guard lock(mutex_);
  arguments_[name] = std::move(value);
}

void CURLAuth::ClearHeaders() {
  std::lock_guard lock(mutex_);
  headers_.clear();
}

void CURLAuth::ClearArgs() {
  std::lock_guard lock(mutex_);
  arguments_.clear();
}
