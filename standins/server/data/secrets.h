// Making and checking secrets. Any thread; a failure of OpenSSL throws std::runtime_error.
#pragma once

#include <string>
#include <string_view>

namespace server {

// 160 random bits in hexadecimal: a token, a session key, a channel's name, a code.
std::string NewSecret();

// In a time that doesn't tell where they differ.
bool SameSecret(std::string_view a, std::string_view b);

// Both are slow on purpose. No password fits an empty `hash`, which takes as long to find out.
std::string HashPassword(const std::string& password);
bool PasswordFits(const std::string& password, const std::string& hash);

}  // namespace server
