#pragma once

#include <map>
#include <mutex>
#include <set>
#include <string>
#include <utility>

#include "common/aerror.h"
#include "common/http/curl_result.h"
#include "common/http/http_status.h"

// New files whose upload ended without a clear answer. The service may have stored such a file
// under an id that we never heard, and then refuses the name for good. What has the name and the
// size of such an upload is our own file, which may be replaced; all else is somebody else's.
// Thread-safe.
class UnansweredUploads {
 public:
  // For a failed upload whose last byte was handed over: whether the file may be stored anyway.
  static bool MayBeStored(const _CURLRTN& answer) {
    if (answer.repeated) return true;  // Then a conflict may be with what went out first.
    if (answer.code == CURLE_OK) return http::ClassOf(answer.status) != http::k4xx;
    return answer.code != CURLE_COULDNT_CONNECT && answer.code != CURLE_COULDNT_RESOLVE_HOST;
  }

  // How the upload of a new file of `size` bytes has ended.
  void Note(AERROR result, bool may_be_stored, const std::string& parent, const std::string& name,
            long long size) {
    const std::lock_guard lock(mutex_);
    if (result == AERROR::SUCCESS) {
      sizes_.erase({parent, name});
    } else if (may_be_stored) {
      sizes_[{parent, name}].insert(size);
    }
  }

  std::set<long long> SizesOf(const std::string& parent, const std::string& name) const {
    const std::lock_guard lock(mutex_);
    const auto found = sizes_.find({parent, name});
    return found == sizes_.end() ? std::set<long long>() : found->second;
  }

 private:
  mutable std::mutex mutex_;
  std::map<std::pair<std::string, std::string>, std::set<long long>> sizes_;
};
