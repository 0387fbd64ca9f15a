// The encoding in which tokens and passwords lie in local files. It is a file format: AES-256-ECB
// under the digest of a passphrase, filled with zero bytes, in Base64, in hexadecimal capitals.
#pragma once

#include <stdexcept>
#include <string>
#include <string_view>

struct TsCryptoException : std::runtime_error {
  explicit TsCryptoException(const std::string& message)
      : std::runtime_error("TsCryptoException: " + message) {}
};

// Empty for no bytes.
std::string tsEncode(std::string_view bytes, std::string_view passphrase);

// Without the zero bytes at the end. Throws TsCryptoException for a malformed text; a wrong
// passphrase gives wrong bytes.
std::string tsDecode(std::string_view text, std::string_view passphrase);

// For files of older programs, whose 32-byte key is another digest of the passphrase.
std::string tsDecodeWithKey(std::string_view text, std::string_view key);

// SHA3-256 in hexadecimal capitals.
std::string tsSha3Hex(std::string_view text);
