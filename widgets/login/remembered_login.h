// What the sign-in page keeps in the application's settings. Any thread may call these.
#pragma once

#include <optional>
#include <string>

struct RememberedLogin {
  std::optional<std::string> email;  // Empty when what is stored is no address.
  std::optional<bool> keep;
};

RememberedLogin ReadRememberedLogin();

// Both write only to a file that nobody else can read, and log a failure.
void RememberAttempt(const std::string& email, bool keep);
void RememberSession(const std::string& encoded_token);
