#include "connectors/ftpcore/line_scanner.h"

#include <charconv>

namespace _FTP {

long long LeadingNumber(std::string_view text) {
  long long number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return std::max(number, 0LL);
}

void WallClock::SetTimeOfDay(std::string_view text) {
  LineScanner scanner(text);
  hour = LeadingNumber(scanner.Field(':'));
  minute = LeadingNumber(scanner.Field(':'));
  second = LeadingNumber(scanner.rest());
}

time_t WallClock::AsUtc() const {
  constexpr long long kLargestField = 9999;
  const auto field = [&](long long value) {
    return static_cast<int>(std::min(value, kLargestField));
  };
  tm fields{};
  fields.tm_year = field(year) - 1900;
  fields.tm_mon = field(month) - 1;
  fields.tm_mday = field(day);
  fields.tm_hour = field(hour);
  fields.tm_min = field(minute);
  fields.tm_sec = field(second);
  return timegm(&fields);
}

}  // namespace _FTP
