#include "common/crypto.h"

#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/sha.h>
#include <zlib.h>

#include <charconv>
#include <memory>
#include <random>

#include "common/files.h"

namespace {

const unsigned char* Bytes(std::string_view text) {
  return reinterpret_cast<const unsigned char*>(text.data());
}
unsigned char* WritableBytes(std::string& text) {
  return reinterpret_cast<unsigned char*>(text.data());
}

std::string Aes256Ecb(std::string_view blocks, std::string_view key, bool encrypt) {
  constexpr size_t kKeySize = 32;
  const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(
      EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
  std::string result(blocks.size() + kAesBlockSize, '\0');
  int length = 0;
  const bool done =
      context && key.size() == kKeySize && blocks.size() % kAesBlockSize == 0 &&
      EVP_CipherInit(context.get(), EVP_aes_256_ecb(), Bytes(key), nullptr, encrypt) &&
      EVP_CIPHER_CTX_set_padding(context.get(), 0) &&
      EVP_CipherUpdate(context.get(), WritableBytes(result), &length, Bytes(blocks), blocks.size());
  result.resize(done ? length : 0);
  return result;
}

std::string Hmac(const EVP_MD* kind, std::string_view key, std::string_view bytes) {
  std::string digest(EVP_MD_get_size(kind), '\0');
  HMAC(kind, key.data(), key.size(), Bytes(bytes), bytes.size(), WritableBytes(digest), nullptr);
  return digest;
}

}  // namespace

std::string Base64Encode(std::string_view bytes) {
  std::string text((bytes.size() + 2) / 3 * 4 + 1, '\0');
  text.resize(EVP_EncodeBlock(WritableBytes(text), Bytes(bytes), bytes.size()));
  return text;
}

std::optional<std::string> Base64Decode(std::string_view text) {
  if (text.empty()) return "";
  std::string bytes(text.size(), '\0');
  const int length = EVP_DecodeBlock(WritableBytes(bytes), Bytes(text), text.size());
  const int padding = text.ends_with("==") ? 2 : text.ends_with('=');  // OpenSSL counts it in.
  if (length < padding) return std::nullopt;
  bytes.resize(length - padding);
  return bytes;
}

void append_64encoded(std::string& out, const void* bytes, size_t length) {
  out += Base64Encode({static_cast<const char*>(bytes), length});
}

const char* base64(const unsigned char* bytes, unsigned long length) {
  thread_local std::string text;
  if (!bytes || length == 0) return nullptr;
  text = Base64Encode({reinterpret_cast<const char*>(bytes), length});
  return text.c_str();
}

std::string HexEncode(std::string_view bytes) {
  constexpr char kDigits[] = "0123456789abcdef";
  std::string text;
  for (const unsigned char byte : bytes) text += {kDigits[byte >> 4], kDigits[byte & 15]};
  return text;
}

std::optional<std::string> HexDecode(std::string_view text) {
  if (text.size() % 2 != 0) return std::nullopt;
  std::string bytes;
  for (const char* pair = text.data(); pair != text.data() + text.size(); pair += 2) {
    unsigned char byte = 0;
    if (std::from_chars(pair, pair + 2, byte, 16).ptr != pair + 2) return std::nullopt;
    bytes += byte;
  }
  return bytes;
}

std::string Sha256(std::string_view bytes) {
  std::string digest(SHA256_DIGEST_LENGTH, '\0');
  SHA256(Bytes(bytes), bytes.size(), WritableBytes(digest));
  return digest;
}

std::string Sha3_256(std::string_view bytes) {
  std::string digest(EVP_MD_get_size(EVP_sha3_256()), '\0');
  EVP_Digest(bytes.data(), bytes.size(), WritableBytes(digest), nullptr, EVP_sha3_256(), nullptr);
  return digest;
}

std::string HmacSha1(std::string_view key, std::string_view bytes) {
  return Hmac(EVP_sha1(), key, bytes);
}

std::string HmacSha256(std::string_view key, std::string_view bytes) {
  return Hmac(EVP_sha256(), key, bytes);
}

std::string Aes256EcbEncrypt(std::string_view blocks, std::string_view key) {
  return Aes256Ecb(blocks, key, true);
}

std::string Aes256EcbDecrypt(std::string_view blocks, std::string_view key) {
  return Aes256Ecb(blocks, key, false);
}

std::string NewUUID() {
  std::random_device random("getentropy");
  std::string bytes;
  while (bytes.size() < 16) {
    const unsigned word = random();
    bytes.append(reinterpret_cast<const char*>(&word), sizeof word);
  }
  bytes[6] = (bytes[6] & 0x0f) | 0x40;  // Version 4
  bytes[8] = (bytes[8] & 0x3f) | 0x80;  // and its variant.
  std::string text = HexEncode(bytes);
  for (const size_t place : {8, 13, 18, 23}) text.insert(place, 1, '-');
  return text;
}

std::string compress_string(const char* text, size_t length, int level) {
  uLongf size = compressBound(length);
  std::string packed(size, '\0');
  if (compress2(WritableBytes(packed), &size, Bytes({text, length}), length, level) != Z_OK) {
    return {};
  }
  packed.resize(size);
  return Base64Encode(packed);
}

std::string FileCrypt::Decrypt(const std::string& path, std::string_view key) {
  constexpr size_t kPieceSize = 684;
  const std::string file = ReadWholeFile(path).value_or("");
  std::string text;
  for (size_t at = 0; at < file.size(); at += kPieceSize) {
    const auto cipher = Base64Decode(std::string_view(file).substr(at, kPieceSize));
    // Up to the first zero byte, with which the last block is filled.
    if (cipher) text += Aes256EcbDecrypt(*cipher, key).c_str();
  }
  return text;
}
