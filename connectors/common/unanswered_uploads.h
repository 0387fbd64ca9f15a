#pragma once

#include <mutex>
#include <set>
#include <string>
#include <utility>

#include "common/http/curl_result.h"
#include "common/http/http_status.h"

// New files whose upload ended without a clear answer. The service may have stored such a file
// under an id that we never heard, and then refuses the name for good. So a conflict over one of
// these names is with our own file, which may be replaced; any other is with somebody else's.
// Thread-safe.
class UnansweredUploads {
 public:
  // For a failed upload whose last byte was handed over: whether the file may be stored anyway.
  static bool MayBeStored(const _CURLRTN& answer) {
    if (answer.code == CURLE_OK) return http::ClassOf(answer.status) != http::k4xx;
    return answer.code != CURLE_COULDNT_CONNECT && answer.code != CURLE_COULDNT_RESOLVE_HOST;
  }

  void Add(const std::string& parent, const std::string& name) {
    const std::lock_guard lock(mutex_);
    uploads_.emplace(parent, name);
  }

  bool Contains(const std::string& parent, const std::string& name) const {
    const std::lock_guard lock(mutex_);
    return uploads_.contains({parent, name});
  }

  void Remove(const std::string& parent, const std::string& name) {
    const std::lock_guard lock(mutex_);
    uploads_.erase({parent, name});
  }

 private:
  mutable std::mutex mutex_;
  std::set<std::pair<std::string, std::string>> uploads_;
};
