// Reading the answers of the Blob and the Files service.
#pragma once

#include <string>

#include "common/http/curl_result.h"
#include "common/records.h"
#include "common/rfc3339.h"

namespace AZUREBLOB {

// Marks an empty blob that stands for a folder.
inline constexpr char kStubHeader[] = "x-ms-meta-hdi_isfolder";

// Empty when the answer has none.
inline std::string LastModified(const _CURLRTN& answer) {
  return convert_last_modified_to_rfc3339(answer.Header("Last-Modified"));
}

// Completes the record of what the answered request has just made.
inline void DescribeNew(const std::string& path, unsigned attr, const _CURLRTN& answer,
                        _FS_FILE_V2* record) {
  record->id = path;
  record->attr = attr;
  if (const std::string time = LastModified(answer); !time.empty()) {
    record->ctime = record->atime = record->mtime = time;
  }
}

// To a request with the condition that there is no such blob yet.
inline bool SaysNameIsTaken(const _CURLRTN& answer) {
  const std::string code = answer.Header("x-ms-error-code");
  return code == "BlobAlreadyExists" || code.ends_with("ConditionNotMet");
}

// Only a look-up tells the host that something is missing.
inline AERROR NotFoundAsFailure(AERROR result) {
  return result == AERROR::FILE_NOT_FOUND ? AERROR::FAILED : result;
}

}  // namespace AZUREBLOB
