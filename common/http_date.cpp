// Apart from rfc3339.cpp, so that only those who read HTTP dates need libcurl.
#include <curl/curl.h>

#include "common/rfc3339.h"
#include "common/text.h"

std::string convert_last_modified_to_rfc3339(const std::string& text) {
  const std::string date = Trimmed(text);
  if (const auto time = ParseRFC3339(date)) return TimeToRFC3339(*time);
  const time_t time = curl_getdate(date.c_str(), nullptr);
  return time == -1 ? "" : TimeToRFC3339(time);
}

std::string TimeToHttpDate(time_t time) {
  // Not strftime: its names follow the locale.
  constexpr char kDays[] = "SunMonTueWedThuFriSat";
  constexpr char kMonths[] = "JanFebMarAprMayJunJulAugSepOctNovDec";
  tm utc{};
  gmtime_r(&time, &utc);
  return string_format("%.3s, %02d %.3s %04d %02d:%02d:%02d GMT", kDays + 3 * utc.tm_wday,
                       utc.tm_mday, kMonths + 3 * utc.tm_mon, utc.tm_year + 1900, utc.tm_hour,
                       utc.tm_min, utc.tm_sec);
}
