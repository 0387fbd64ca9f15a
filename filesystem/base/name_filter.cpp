#include "filesystem/base/name_filter.h"

#include <algorithm>

#include "common/path.h"

DefaultFilter::DefaultFilter(bool realtime, bool upload_tmp_files)
    : realtime_(realtime), patterns_{".ds_store", "*.swp", "thumbs.db"} {
  if (!upload_tmp_files) patterns_.push_back("*.tmp");
}

bool DefaultFilter::IsOfflineOnly(const char* process, const char* name) {
  return process && name && std::ranges::any_of(patterns_, [&](const std::string& pattern) {
           return IsNameInExpressionA(pattern, name, /*ignore_case=*/true);
         });
}

bool DefaultFilter::IsRealtimeUploadProcess(const char* process) {
  return realtime_ && process && std::ranges::count(realtime_processes_, process) > 0;
}

void DefaultFilter::AddPattern(const char* pattern) {
  if (pattern) patterns_.push_back(pattern);
}
