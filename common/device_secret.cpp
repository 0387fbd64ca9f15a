#include "common/device_secret.h"

#include "common/crypto.h"
#include "common/passphrase.h"
#include "common/path.h"

std::string GetDeviceSecret(const std::string& server) {
  const auto key = GetPassphrase("device_secret");
  return key ? HexEncode(HmacSha256(*key, remove_tail_slashes(server))) : "";
}
