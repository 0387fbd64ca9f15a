// One version of a file on the server, and when two are the same: by being equal, never by being
// older or newer.
#pragma once

#include <string>
#include <string_view>

struct FileVersion {
  // Whether both may be the same one, as far as each tells.
  bool Matches(const FileVersion& other) const;

  long long size = 0;
  std::string mtime;        // In the server's words. Empty where they are unknown.
  bool is_assumed = false;  // That time: it may be a second off.
  bool is_rounded = false;  // That time: it is a listing's, cut to the minute.
};

// Whether a listing may have cut this time, to the minute or the day.
bool IsWholeMinute(std::string_view time);

// Equal, or `listed` is `known` cut to the whole minute.
bool SameServerTime(std::string_view known, std::string_view listed);

// Whether they are an hour apart, to the minute.
bool IsAnHourOff(std::string_view known, std::string_view listed);
