#pragma once

#include "signin/oauth2.h"

// OAuth 1.0a with HMAC-SHA1, through the flow of its base: the verifier counts as the code, and the
// token as the access token. The protocol's parameters come from the args. It uses no proxy of its
// own, and its tokens need no renewal.
class OAuth1Impl : public OAuth2Impl {
 public:
  using OAuth2Impl::OAuth2Impl;

  // Also needs "oauth1" with "key" and "secret", neither of which ToJson writes.
  bool FromJson(const char* json) override;
  std::string ToJson() override;
  void SetProxy(QNetworkProxy) override {}

 private:
  const char* CodeName() const override { return "oauth_verifier"; }
  AERROR GetAccessToken() override;
  AERROR RefreshAccessToken() override { return AERROR::SUCCESS; }

  std::string Sign(const std::string& text) const;
  std::string Authorization(const std::string& address);

  std::string signing_key_;
  std::string consumer_secret_;
};
