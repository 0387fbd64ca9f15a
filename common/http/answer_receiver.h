#pragma once

#include <string>
#include <string_view>

#include "common/http/curl_impl.h"

// Takes the answer to one request of a CURLImpl off libcurl's callbacks: keeps the last header
// block, and sends the body where it belongs, which only the status tells.
class AnswerReceiver {
 public:
  // `write` may be null; see CURLImpl::PerformGet.
  AnswerReceiver(CURLImpl& request, CURLImpl::WriteFunction write, void* context);
  AnswerReceiver(const AnswerReceiver&) = delete;
  AnswerReceiver& operator=(const AnswerReceiver&) = delete;

  // Fills in what arrived, and takes back the error of a transfer that this object ended on
  // purpose.
  void Finish(_CURLRTN& result);

 private:
  static size_t OnHeader(char* data, size_t size, size_t count, void* self);
  static size_t OnBody(char* data, size_t size, size_t count, void* self);

  bool TakeHeader(std::string_view line);
  bool TakeBody(char* data, size_t size);
  bool BeginBody();
  void TellVersion() const;
  bool RedirectsAstray() const;
  bool IsGenuine() const;
  int Status() const;
  bool Stop(CURLcode outcome);

  CURLImpl& request_;
  CURL* const curl_;
  const CURLImpl::WriteFunction write_;
  void* const context_;
  _RAWRITECTX* const range_;  // Null unless the body goes into one.

  std::string headers_;
  std::string body_;
  size_t read_ = 0;  // by the request's reader
  bool body_begun_ = false;
  bool successful_ = false;  // The body is what was asked for.
  bool stopped_ = false;
  CURLcode outcome_ = CURLE_OK;  // Of a transfer that was stopped here.
};
