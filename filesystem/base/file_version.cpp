#include "filesystem/base/file_version.h"

#include <cstdlib>

#include "common/rfc3339.h"

namespace {

// In "2026-01-31T12:00:00.000Z".
constexpr size_t kMinutesEnd = 16;
constexpr size_t kSecondsEnd = 19;

}  // namespace

bool FileVersion::Matches(const FileVersion& other) const {
  if (size != other.size) return false;
  if (mtime.empty() || other.mtime.empty() || mtime == other.mtime) return true;
  if (is_assumed || other.is_assumed) {
    const auto first = ParseRFC3339(mtime), second = ParseRFC3339(other.mtime);
    if (first && second && std::abs(*first - *second) <= 1) return true;
  }
  // The clock of a listing may be an hour off, after a change to summer time.
  return (is_rounded && SameServerTime(other.mtime, mtime)) ||
         (other.is_rounded && SameServerTime(mtime, other.mtime)) ||
         ((is_rounded || other.is_rounded) && IsAnHourOff(mtime, other.mtime));
}

bool IsWholeMinute(std::string_view time) {
  return time.size() >= kSecondsEnd && time.substr(kMinutesEnd).starts_with(":00");
}

bool SameServerTime(std::string_view known, std::string_view listed) {
  if (known == listed) return true;
  return known.size() >= kSecondsEnd && IsWholeMinute(listed) && known[kMinutesEnd] == ':' &&
         known.substr(0, kMinutesEnd) == listed.substr(0, kMinutesEnd) &&
         known.substr(kSecondsEnd) == listed.substr(kSecondsEnd);
}

bool IsAnHourOff(std::string_view known, std::string_view listed) {
  constexpr time_t kMinute = 60, kHour = 60 * kMinute;
  const auto first = ParseRFC3339(known), second = ParseRFC3339(listed);
  return first && second && std::abs(*first / kMinute - *second / kMinute) * kMinute == kHour;
}
