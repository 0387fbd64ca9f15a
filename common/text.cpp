#include "common/text.h"

#include <algorithm>
#include <charconv>
#include <codecvt>
#include <cstdio>
#include <locale>
#include <regex>

namespace {

char Lower(char c) { return c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : c; }
char Upper(char c) { return c >= 'a' && c <= 'z' ? c - ('a' - 'A') : c; }

bool IsUnreserved(char c) {
  return (Lower(c) >= 'a' && Lower(c) <= 'z') || (c >= '0' && c <= '9') || c == '-' || c == '.' ||
         c == '_' || c == '~';
}

using WideConverter = std::wstring_convert<std::codecvt_utf8<wchar_t>>;

}  // namespace

std::string Trimmed(std::string_view text) {
  constexpr std::string_view kWhiteSpace = " \t\n\v\f\r";
  const size_t first = text.find_first_not_of(kWhiteSpace);
  if (first == text.npos) return {};
  return std::string(text.substr(first, text.find_last_not_of(kWhiteSpace) - first + 1));
}

std::string& trim(std::string& text) { return text = Trimmed(text); }

std::vector<std::string> split(const std::string& text, const std::string& regex) {
  const std::regex separator(regex);
  return {std::sregex_token_iterator(text.begin(), text.end(), separator, -1), {}};
}

std::vector<std::string> tokenize(std::string_view text, char delimiter,
                                  const std::function<std::string(std::string)>& transform) {
  std::vector<std::string> pieces;
  while (true) {
    const size_t end = text.find(delimiter);
    std::string piece(text.substr(0, end));
    pieces.push_back(transform ? transform(std::move(piece)) : std::move(piece));
    if (end == text.npos) return pieces;
    text.remove_prefix(end + 1);
  }
}

void replace_all(std::string& text, std::string_view from, std::string_view to) {
  if (from.empty()) return;
  for (size_t at = text.find(from); at != text.npos; at = text.find(from, at + to.size())) {
    text.replace(at, from.size(), to);
  }
}

std::string string_format(const char* format, ...) {
  va_list values;
  va_start(values, format);
  char* formatted = nullptr;
  const int length = vasprintf(&formatted, format, values);
  va_end(values);
  if (length < 0) return {};
  std::string text(formatted, length);
  free(formatted);
  return text;
}

std::string AsciiLower(std::string_view text) {
  std::string result(text);
  std::ranges::transform(result, result.begin(), Lower);
  return result;
}

std::string AsciiUpper(std::string_view text) {
  std::string result(text);
  std::ranges::transform(result, result.begin(), Upper);
  return result;
}

bool EqualsIgnoreCase(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, {}, Lower, Lower);
}

std::optional<long long> ParseInteger(std::string_view text) {
  long long number = 0;
  const char* end = text.data() + text.size();
  const auto [rest, error] = std::from_chars(text.data(), end, number);
  if (error != std::errc() || rest != end) return std::nullopt;
  return number;
}

std::wstring s2ws(const std::string& text) {
  WideConverter converter;
  std::wstring wide = converter.from_bytes(text);
  if (converter.converted() != text.size()) throw std::range_error("cut UTF-8 sequence");
  return wide;
}

std::string ws2s(const std::wstring& text) { return WideConverter().to_bytes(text); }

std::string URLEncode(std::string_view text, bool encode_slash) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string encoded;
  for (const char c : text) {
    if (IsUnreserved(c) || (c == '/' && !encode_slash)) {
      encoded += c;
    } else {
      encoded += {'%', kDigits[(c >> 4) & 15], kDigits[c & 15]};
    }
  }
  return encoded;
}

std::string URLDecode(std::string_view text) {
  std::string decoded;
  for (size_t i = 0; i < text.size(); ++i) {
    unsigned char byte = text[i];
    if (const char* digits = text.data() + i + 1; byte == '%' && i + 2 < text.size()) {
      if (unsigned char value = 0;
          std::from_chars(digits, digits + 2, value, 16).ptr == digits + 2) {
        byte = value;
        i += 2;
      }
    }
    decoded += static_cast<char>(byte);
  }
  return decoded;
}

int octalToDecimal(int digits) {
  return digits == 0 ? 0 : octalToDecimal(digits / 10) * 8 + digits % 10;
}
