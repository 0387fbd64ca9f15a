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

// Adds that part of the source to each of the digests. Throws FILE_READ_FAILED.
void AddContent(ICacheIO& source, long long offset, long long length,
                std::initializer_list<ContentDigest*> digests);
