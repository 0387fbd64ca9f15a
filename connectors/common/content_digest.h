// Digests of the content that an upload sends, for services that check it.
#pragma once

#include <openssl/evp.h>

#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>

#include "common/host_interfaces.h"

class ContentDigest {
 public:
  explicit ContentDigest(const EVP_MD* algorithm);  // EVP_sha1()

  void Add(std::string_view bytes);
  std::string Finish();  // The bytes of the digest. Once.

 private:
  std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> state_;
};

// The source of an upload, with the digest of what has gone out. A request that is sent again
// begins anew.
class DigestedSource final : public ICacheIO {
 public:
  DigestedSource(ICacheIO& source, const EVP_MD* algorithm);

  AERROR Read(_READDATA* request) override;
  AERROR Write(_WRITEDATA* request) override { return source_.Write(request); }

  std::string Finish() { return digest_.Finish(); }  // As ContentDigest's.

 private:
  ICacheIO& source_;
  const EVP_MD* const algorithm_;
  ContentDigest digest_;
};

// Adds that part of the source to each of the digests. Throws FILE_READ_FAILED.
void AddContent(ICacheIO& source, long long offset, long long length,
                std::initializer_list<ContentDigest*> digests);
