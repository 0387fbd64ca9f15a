#include "connectors/common/content_digest.h"

#include "common/http/upload_context.h"

ContentDigest::ContentDigest(const EVP_MD* algorithm) : state_(EVP_MD_CTX_new(), EVP_MD_CTX_free) {
  if (!state_ || EVP_DigestInit_ex(state_.get(), algorithm, nullptr) != 1) throw std::bad_alloc();
}

void ContentDigest::Add(std::string_view bytes) {
  EVP_DigestUpdate(state_.get(), bytes.data(), bytes.size());
}

std::string ContentDigest::Finish() {
  unsigned char digest[EVP_MAX_MD_SIZE];
  unsigned size = 0;
  EVP_DigestFinal_ex(state_.get(), digest, &size);
  return {reinterpret_cast<const char*>(digest), size};
}

DigestedSource::DigestedSource(ICacheIO& source, const EVP_MD* algorithm)
    : source_(source), algorithm_(algorithm), digest_(algorithm) {}

AERROR DigestedSource::Read(_READDATA* request) {
  const AERROR result = source_.Read(request);
  if (result != AERROR::SUCCESS || request->done <= 0) return result;
  if (request->offset == 0) digest_ = ContentDigest(algorithm_);
  digest_.Add({request->buffer, static_cast<size_t>(request->done)});
  return result;
}

void AddContent(ICacheIO& source, long long offset, long long length,
                std::initializer_list<ContentDigest*> digests) {
  _UPLOADCTX content(nullptr, &source, offset, length);
  std::string piece(512 << 10, '\0');
  while (const long long size = content.Read(piece.data(), piece.size())) {
    if (size < 0) throw AERROR::FILE_READ_FAILED;
    for (ContentDigest* digest : digests) digest->Add({piece.data(), static_cast<size_t>(size)});
  }
}
