// Helpers for texts. All treat a text as bytes unless they say otherwise.
#pragma once

#include <cstdarg>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Takes white space off both ends.
std::string& trim(std::string& text);
std::string Trimmed(std::string_view text);

// The pieces between the matches of the regular expression. A trailing empty piece is dropped; an
// empty text gives one empty piece.
std::vector<std::string> split(const std::string& text, const std::string& regex);

// All pieces, also the one after the last delimiter, each through `transform` when there is one.
std::vector<std::string> tokenize(std::string_view text, char delimiter,
                                  const std::function<std::string(std::string)>& transform = {});

// An empty `from` changes nothing.
void replace_all(std::string& text, std::string_view from, std::string_view to);

inline bool ends_with(std::string_view text, std::string_view tail) { return text.ends_with(tail); }

[[gnu::format(printf, 1, 2)]] std::string string_format(const char* format, ...);

// For protocol words. File names need platform::ToLower.
std::string AsciiLower(std::string_view text);
std::string AsciiUpper(std::string_view text);
bool EqualsIgnoreCase(std::string_view a, std::string_view b);

// A decimal number with nothing around it.
std::optional<long long> ParseInteger(std::string_view text);

// A C text that may be null, as a text.
inline const char* OrEmpty(const char* text) { return text ? text : ""; }

// UTF-8 to 32-bit characters and back; both throw std::range_error for what is not Unicode.
std::wstring s2ws(const std::string& text);
std::string ws2s(const std::wstring& text);

// Percent-encodes every byte but A-Z a-z 0-9 - . _ ~ and, unless `encode_slash`, "/".
std::string URLEncode(std::string_view text, bool encode_slash);
// Decodes percent signs with two hexadecimal digits; everything else, "+" too, stays.
std::string URLDecode(std::string_view text);

// Reads the decimal digits as octal ones: 644 gives 420.
int octalToDecimal(int digits);

// Lower-case addresses only.
bool is_email_valid(const std::string& text);
