#include "common/rfc3339.h"

#include <charconv>

#include "common/text.h"

namespace {

std::string Digits(const tm& fields) {
  return string_format("%04d-%02d-%02dT%02d:%02d:%02d", fields.tm_year + 1900, fields.tm_mon + 1,
                       fields.tm_mday, fields.tm_hour, fields.tm_min, fields.tm_sec);
}

// These two take what they read off the front of `text`. By hand, since every stat comes here.
bool TakeNumber(std::string_view& text, size_t digits, int lowest, int highest, int* number) {
  const char* end = text.data() + std::min(digits, text.size());
  const auto [rest, error] = std::from_chars(text.data(), end, *number);
  text.remove_prefix(rest - text.data());
  return error == std::errc() && *number >= lowest && *number <= highest;
}

bool TakeOneOf(std::string_view& text, std::string_view characters) {
  if (text.empty() || characters.find(text.front()) == characters.npos) return false;
  text.remove_prefix(1);
  return true;
}

std::optional<tm> TakeFields(std::string_view& text) {
  tm fields{};
  if (!(TakeNumber(text, 4, 0, 9999, &fields.tm_year) && TakeOneOf(text, "-") &&
        TakeNumber(text, 2, 1, 12, &fields.tm_mon) && TakeOneOf(text, "-") &&
        TakeNumber(text, 2, 1, 31, &fields.tm_mday) && TakeOneOf(text, "Tt ") &&
        TakeNumber(text, 2, 0, 24, &fields.tm_hour) && TakeOneOf(text, ":") &&
        TakeNumber(text, 2, 0, 59, &fields.tm_min) && TakeOneOf(text, ":") &&
        TakeNumber(text, 2, 0, 60, &fields.tm_sec))) {
    return std::nullopt;
  }
  fields.tm_year -= 1900;
  fields.tm_mon -= 1;
  return fields;
}

// Seconds east of UTC, from what follows the seconds: ".123+09:00", "-0500", "Z" or nothing.
int ZoneOffset(std::string_view text) {
  while (TakeOneOf(text, ".,0123456789 ")) {
  }
  const int sign = text.starts_with('-') ? -1 : 1;
  int hours = 0, minutes = 0;
  if (!TakeOneOf(text, "+-") || !TakeNumber(text, 2, 0, 23, &hours)) return 0;
  TakeOneOf(text, ":");
  if (!TakeNumber(text, 2, 0, 59, &minutes)) minutes = 0;
  return sign * (hours * 3600 + minutes * 60);
}

time_t FromLocalTime(tm fields) {
  fields.tm_isdst = -1;
  return mktime(&fields);
}

}  // namespace

std::string TMToRFC3339(const tm* fields) { return Digits(*fields) + ".000Z"; }

std::string TMToUTCRFC3339(const tm* local) { return TimeToRFC3339(FromLocalTime(*local)); }

std::string TimeToRFC3339(time_t time) {
  tm utc;
  return gmtime_r(&time, &utc) ? TMToRFC3339(&utc) : "";
}

std::string GetSystemTimeRfc3339() {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  tm utc;
  gmtime_r(&now.tv_sec, &utc);
  return Digits(utc) + string_format(".%03ld", now.tv_nsec / 1000000);
}

std::optional<time_t> ParseRFC3339(std::string_view text) {
  auto fields = TakeFields(text);
  if (!fields) return std::nullopt;
  return timegm(&*fields) - ZoneOffset(text);
}

time_t RFC3339ToTM(std::string_view text) {
  const auto fields = TakeFields(text);
  return fields ? FromLocalTime(*fields) : 0;
}

std::string AdjustServerTimeOffset(const std::string& text) {
  std::string_view rest = text;
  const auto fields = TakeFields(rest);
  return fields ? TMToUTCRFC3339(&*fields) : text;
}

std::string AdjustOffsetForServerTime(time_t time) {
  tm local;
  return localtime_r(&time, &local) ? TMToRFC3339(&local) : "";
}

std::string AdjustOffsetHoursAndMins(const std::string& text, int hours, int minutes) {
  const auto time = ParseRFC3339(text);
  return time ? TimeToRFC3339(*time + hours * 3600LL + minutes * 60LL) : text;
}
