// Times as they stand in records: "2026-01-31T12:00:00.000Z". An empty text means "not reported";
// the readers give 0 for it and for anything unreadable, and never throw.
#pragma once

#include <ctime>
#include <optional>
#include <string>
#include <string_view>

std::string TMToRFC3339(const tm* fields);    // The fields as they are.
std::string TMToUTCRFC3339(const tm* local);  // Local time, converted to UTC.
std::string TimeToRFC3339(time_t time);
inline std::string TimeToUTCRFC3339(time_t time) { return TimeToRFC3339(time); }
std::string GetSystemTimeRfc3339();  // Now, in UTC, with milliseconds and without the "Z".

// The instant that an ISO 8601 text names; UTC when it has no zone.
std::optional<time_t> ParseRFC3339(std::string_view text);
// The same instant, for who needs no "unreadable"; it is no local time.
inline time_t RFC3339ToLocalTM(std::string_view text) { return ParseRFC3339(text).value_or(0); }
// The wall clock: its digits read as local time, whatever zone the text names. No instant.
time_t RFC3339ToTM(std::string_view text);

// For servers whose times are wall-clock times: from their text to UTC, and the way back.
std::string AdjustServerTimeOffset(const std::string& text);
std::string AdjustOffsetForServerTime(time_t time);
// Their counterparts for all other servers.
inline std::string NoAdjustServerTimeOffset(const std::string& text) { return text; }
inline std::string NoAdjustOffsetForServerTime(time_t time) { return TimeToRFC3339(time); }

// The instant moved by that much; an unreadable text comes back unchanged.
std::string AdjustOffsetHoursAndMins(const std::string& text, int hours, int minutes);

// From an HTTP date or ISO 8601; empty when the text is neither.
std::string convert_last_modified_to_rfc3339(const std::string& text);
// "Sat, 31 Jan 2026 12:00:00 GMT"
std::string TimeToHttpDate(time_t time);
