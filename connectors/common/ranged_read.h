#pragma once

#include <memory>
#include <string>

#include "common/http/curl_impl.h"
#include "common/http/download_context.h"

// One call of a connector's Read over HTTP. It needs no handler for success:
//
//   RangedRead read(offset, length, handle, sink);
//   return read.Result(Query("Read", [&](CURLImpl& curl) {
//     curl.SetURL(url);
//     return Download(curl, read);
//   }, {}, {}, {{CURLE_WRITE_ERROR, AERROR::READ_CANCELED}}));
class RangedRead {
 public:
  // A `length` of 0 reads to the end of the file.
  RangedRead(long long offset, long long length, std::shared_ptr<_FS_HANDLE> handle,
             IFetchCallback* sink);

  // "bytes=first-last"; empty when the whole file is wanted.
  std::string RangeText() const;

  // Performs the request, which names the range already, and delivers all content that lies in the
  // range. The body of an answer without content is in the result.
  _CURLRTN Perform(CURLImpl& curl);

  // What Read answers after its requests ended with `result`: the sink's code when it failed,
  // READ_CANCELED for a failure with a closed handle, FILE_READ_FAILED when the content was only
  // promised (the host would take the range for empty), TIMEDOUT when the line broke, else
  // `result`.
  AERROR Result(AERROR result) const;

  // The same where every refusal is FILE_READ_FAILED.
  AERROR ResultOrReadFailed(AERROR result) const;

  const _RAWRITECTX& context() const { return context_; }

 private:
  _RAWRITECTX context_;
  bool only_promised_ = false;  // by the last answer
  bool is_cut_off_ = false;     // the last answer
};
