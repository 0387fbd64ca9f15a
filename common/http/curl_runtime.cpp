#include "common/http/curl_runtime.h"

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>

#include <atomic>
#include <memory>
#include <string>

#include "common/crypto.h"
#include "common/log.h"
#include "common/places.h"
#include "platform/profile.h"

namespace {

constexpr int kDefaultDnsCacheSeconds = 900;
constexpr int kMostDnsCacheSeconds = 86400;

}  // namespace

void StartCurlOnce() {
  // Never undone: other modules of the process share the library.
  [[maybe_unused]] static const CURLcode started = curl_global_init(CURL_GLOBAL_DEFAULT);
}

void LogCurlRuntimeInfoOnce() {
  static std::atomic_flag logged;
  if (!ModuleLogger() || logged.test_and_set()) return;
  TS_LOG(MESSAGE, kLogNetwork, "%s, features 0x%X", curl_version(),
         curl_version_info(CURLVERSION_NOW)->features);
}

long DnsCacheTimeout() {
  static const int seconds =
      GetPrivateProfileInt("NET", "DNS_CACHE_TIMEOUT", 0, GetSettingsPath("ts3svc.ini"));
  return seconds >= 1 && seconds <= kMostDnsCacheSeconds ? seconds : kDefaultDnsCacheSeconds;
}

std::string ReadBundledAuthorities() {
  constexpr std::string_view kKey = TESSARA_CA_RESOURCE_KEY;
  return kKey.empty() ? "" : FileCrypt::Decrypt(GetResourcePath() + "orvel.res", kKey);
}

CURLcode AddBundledAuthorities(CURL*, void* ssl_context, void*) {
  static const std::string pem = ReadBundledAuthorities();
  if (pem.empty()) return CURLE_OK;

  const std::unique_ptr<BIO, decltype(&BIO_free)> input(BIO_new_mem_buf(pem.data(), pem.size()),
                                                        BIO_free);
  if (!input) return CURLE_OUT_OF_MEMORY;
  X509_STORE* store = SSL_CTX_get_cert_store(static_cast<SSL_CTX*>(ssl_context));
  while (X509* certificate = PEM_read_bio_X509(input.get(), nullptr, nullptr, nullptr)) {
    X509_STORE_add_cert(store, certificate);
    X509_free(certificate);
  }
  ERR_clear_error();  // The end of the text counts as an error, which the handshake would find.
  return CURLE_OK;
}
