// Encodings, digests and random values. Binary data is held in std::string.
#pragma once

#include <optional>
#include <string>
#include <string_view>

std::string Base64Encode(std::string_view bytes);
std::optional<std::string> Base64Decode(std::string_view text);
void append_64encoded(std::string& out, const void* bytes, size_t length);
// The text lies in a buffer of the calling thread until its next call; null for empty input.
const char* base64(const unsigned char* bytes, unsigned long length);

std::string HexEncode(std::string_view bytes);                // Lower case.
std::optional<std::string> HexDecode(std::string_view text);  // Either case.

std::string Sha256(std::string_view bytes);
std::string Sha3_256(std::string_view bytes);
std::string HmacSha1(std::string_view key, std::string_view bytes);
std::string HmacSha256(std::string_view key, std::string_view bytes);

// Empty unless the key has 32 bytes and the input is whole blocks.
inline constexpr size_t kAesBlockSize = 16;
std::string Aes256EcbEncrypt(std::string_view blocks, std::string_view key);
std::string Aes256EcbDecrypt(std::string_view blocks, std::string_view key);

// Random, 36 characters.
std::string NewUUID();

// Compressed and in Base64, for a log line. `level` is zlib's; -1 for its default.
std::string compress_string(const char* text, size_t length, int level);

namespace FileCrypt {
// The text of an enciphered resource file: pieces of 684 characters, each the Base64 of AES-256-ECB
// under the 32-byte key. A piece that fails adds nothing; a missing file gives an empty text.
std::string Decrypt(const std::string& path, std::string_view key);
}  // namespace FileCrypt
