#include "platform/signature.h"

#include <openssl/evp.h>

#include <cstdio>
#include <fstream>
#include <memory>

bool VerifyEmbeddedSignatures(const std::string& path) {
  std::string expected;
  std::ifstream(path + ".sig") >> expected;
  std::ifstream library(path, std::ios::binary);
  const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> hash(EVP_MD_CTX_new(),
                                                                     EVP_MD_CTX_free);
  if (!library || !hash || !EVP_DigestInit(hash.get(), EVP_sha256())) return false;
  char block[65536];
  while (library.read(block, sizeof block).gcount() > 0) {
    if (!EVP_DigestUpdate(hash.get(), block, library.gcount())) return false;
  }
  unsigned char digest[32];
  if (library.bad() || !EVP_DigestFinal(hash.get(), digest, nullptr)) return false;
  char actual[2 * sizeof digest + 1];
  for (size_t i = 0; i < sizeof digest; ++i) snprintf(actual + 2 * i, 3, "%02x", digest[i]);
  return expected == actual;
}
