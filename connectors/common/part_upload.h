#pragma once

#include <memory>
#include <string>

#include "connectors/common/http_connector.h"

// One file that goes up in parts, all inside one Query:
//
//   PartUpload parts(record->size, kPartSize, handle, source);
//   Query("Upload",
//         [&](CURLImpl& curl) { ...parts.offset()...; return parts.Send(*this, curl); },
//         {{http::k2xx, [&](_CURLRTN&) { return parts.Accepted(); }}});
//
// An empty file is one empty part. The handle sees one progress count for the whole file, and
// closing it ends every pause on this thread as long as this lives.
class PartUpload {
 public:
  // `part_size` is above 0.
  PartUpload(long long total, long long part_size, std::shared_ptr<_FS_HANDLE> handle,
             ICacheIO* source);
  PartUpload(const PartUpload&) = delete;
  PartUpload& operator=(const PartUpload&) = delete;
  ~PartUpload();

  // Of the part that is due.
  long long index() const { return offset_ / part_size_; }
  long long offset() const { return offset_; }
  long long length() const { return std::min(part_size_, total_ - offset_); }
  bool last() const { return offset_ + length() == total_; }
  std::string Range() const;         // "first-last"
  std::string ContentRange() const;  // "bytes first-last/total"

  // Performs the request with exactly that part as its body, from its start on every attempt. Where
  // the line breaks after other parts have arrived the answer is 503, for which most policies send
  // this one again. The service may have it already.
  _CURLRTN Send(const HttpConnector& connector, CURLImpl& curl) const;

  // The service has the part. RETRY, which makes the engine send the next, or SUCCESS after the
  // last.
  AERROR Accepted();
  bool done() const { return done_; }

 private:
  const long long total_;
  const long long part_size_;
  const std::shared_ptr<_FS_HANDLE> handle_;
  ICacheIO* const source_;
  long long offset_ = 0;
  bool done_ = false;
};
