#include "common/ts_crypto.h"

#include <algorithm>

#include "common/crypto.h"
#include "common/text.h"

std::string tsEncode(std::string_view bytes, std::string_view passphrase) {
  std::string blocks(bytes);
  blocks.resize((bytes.size() + kAesBlockSize - 1) / kAesBlockSize * kAesBlockSize);
  return AsciiUpper(HexEncode(Base64Encode(Aes256EcbEncrypt(blocks, Sha3_256(passphrase)))));
}

std::string tsDecode(std::string_view text, std::string_view passphrase) {
  return tsDecodeWithKey(text, Sha3_256(passphrase));
}

std::string tsDecodeWithKey(std::string_view text, std::string_view key) {
  if (text.empty() || text.size() % 2 != 0) {
    throw TsCryptoException(string_format("hex 길이가 짝수가 아닙니다 (%zu자).", text.size()));
  }
  const auto letters = HexDecode(text);
  if (!letters) throw TsCryptoException("hex 가 아닌 문자가 있습니다.");
  if (std::ranges::any_of(*letters, [](unsigned char letter) { return letter > 127; })) {
    throw TsCryptoException("hex 를 푼 결과가 ASCII 가 아닙니다.");
  }
  const auto blocks = Base64Decode(*letters);
  if (!blocks) throw TsCryptoException("hex 를 푼 결과가 Base64 가 아닙니다.");
  if (blocks->empty() || blocks->size() % kAesBlockSize != 0) {
    throw TsCryptoException(
        string_format("암호문 길이가 AES 블록(%zu바이트)의 배수가 아닙니다 (%zu바이트).",
                      kAesBlockSize, blocks->size()));
  }
  std::string bytes = Aes256EcbDecrypt(*blocks, key);
  bytes.erase(bytes.find_last_not_of('\0') + 1);
  return bytes;
}

std::string tsSha3Hex(std::string_view text) { return AsciiUpper(HexEncode(Sha3_256(text))); }
