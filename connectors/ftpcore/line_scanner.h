// What the parsers of listing lines share.
#pragma once

#include <algorithm>
#include <ctime>
#include <string_view>

namespace _FTP {

// Reads a line from left to right.
class LineScanner {
 public:
  explicit LineScanner(std::string_view line) : rest_(line) {}

  // The text before the first of `stops`, which stays unread. Without one: all the rest, and the
  // line counts as cut short.
  std::string_view Until(std::string_view stops) {
    const size_t length = std::min(rest_.find_first_of(stops), rest_.size());
    const std::string_view text = rest_.substr(0, length);
    rest_.remove_prefix(length);
    cut_short_ |= rest_.empty();
    return text;
  }

  // The text before `separator`; the whole run of separators after it is read too.
  std::string_view Field(char separator) {
    const std::string_view text = Until({&separator, 1});
    SkipAll(separator);
    return text;
  }

  // The next run of anything but blanks. The blank after it stays unread.
  std::string_view Word() {
    SkipAll(' ');
    return Until(" ");
  }

  bool Skip(char expected) {
    if (!rest_.starts_with(expected)) return false;
    rest_.remove_prefix(1);
    return true;
  }

  void SkipAll(char expected) {
    while (Skip(expected)) {
    }
  }

  std::string_view rest() const { return rest_; }
  bool cut_short() const { return cut_short_; }

 private:
  std::string_view rest_;
  bool cut_short_ = false;
};

// The number that the text begins with; 0 when there is none or it is too large.
long long LeadingNumber(std::string_view text);

// A time as a listing writes it. Fields beyond their range run on: 31 February is in March.
struct WallClock {
  long long year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0;

  void SetTimeOfDay(std::string_view text);  // "12:30" or "12:30:59"
  time_t AsUtc() const;
};

}  // namespace _FTP
