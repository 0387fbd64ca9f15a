#include "standins/server/data/secrets.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/rand.h>

#include <stdexcept>

#include "common/crypto.h"

namespace server {
namespace {

constexpr size_t kSecretBytes = 20, kHashBytes = 32;
constexpr uint64_t kCost = 1 << 15, kBlockSize = 8, kPasses = 1, kMostMemory = 64 << 20;

// "<salt>:<hash>"
std::string SaltedHash(const std::string& password, const std::string& salt) {
  std::string hash(kHashBytes, '\0');
  if (!EVP_PBE_scrypt(password.data(), password.size(),
                      reinterpret_cast<const unsigned char*>(salt.data()), salt.size(), kCost,
                      kBlockSize, kPasses, kMostMemory,
                      reinterpret_cast<unsigned char*>(hash.data()), hash.size())) {
    throw std::runtime_error("the password could not be hashed");
  }
  return salt + ":" + HexEncode(hash);
}

}  // namespace

std::string NewSecret() {
  std::string bytes(kSecretBytes, '\0');
  if (RAND_bytes(reinterpret_cast<unsigned char*>(bytes.data()), kSecretBytes) != 1) {
    throw std::runtime_error("there are no random numbers");
  }
  return HexEncode(bytes);
}

bool SameSecret(std::string_view a, std::string_view b) {
  return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

std::string HashPassword(const std::string& password) { return SaltedHash(password, NewSecret()); }

bool PasswordFits(const std::string& password, const std::string& hash) {
  return SameSecret(SaltedHash(password, hash.substr(0, hash.find(':'))), hash);
}

}  // namespace server
