#pragma once

#include <chrono>
#include <optional>
#include <string>

#include "common/oauth_record.h"

// Renews one connector's OAuth 2 tokens at the sign-in broker, which holds the client secrets.
// It remembers what earlier calls brought, for a later one that lacks it. One thread at a time.
class CredentialRefresh {
 public:
  struct Broker {
    std::string url;          // Without the path "/token/".
    std::string type;         // The connector's.
    std::string app;          // The product's name.
    std::string session_key;  // The account's; may be empty.
  };

  explicit CredentialRefresh(
      std::chrono::milliseconds pause_after_failure = std::chrono::seconds(5))
      : pause_after_failure_(pause_after_failure) {}

  // The connector's sign-in text with fresh tokens; empty when they are refused, nothing when the
  // broker doesn't answer.
  std::optional<std::string> RefreshAccessTokenOAuth2(const Broker& broker,
                                                      const std::string& sign_in_json);

 private:
  // The answer's text, with the same meaning.
  std::optional<std::string> Post(const std::string& url, const std::string& body) const;

  const std::chrono::milliseconds pause_after_failure_;
  OAuthRecord record_;
};
