#include "platform/unicode.h"

#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/normalizer2.h>
#include <unicode/ustring.h>

#include <algorithm>

namespace platform {
namespace {

// Most names are, and every file operation comes through here.
bool IsAscii(std::string_view text) {
  return std::ranges::all_of(text, [](unsigned char byte) { return byte < 0x80; });
}

icu::StringPiece Piece(std::string_view text) {
  return {text.data(), static_cast<int32_t>(text.size())};
}

}  // namespace

bool IsUtf8(std::string_view text) {
  if (IsAscii(text)) return true;
  UErrorCode error = U_ZERO_ERROR;
  u_strFromUTF8(nullptr, 0, nullptr, text.data(), static_cast<int32_t>(text.size()), &error);
  return error != U_INVALID_CHAR_FOUND;
}

std::string ToValidUtf8(std::string_view text) {
  if (IsUtf8(text)) return std::string(text);
  std::string result;
  return icu::UnicodeString::fromUTF8(Piece(text)).toUTF8String(result);
}

std::string Normalize(std::string_view text, NormalForm form) {
  if (IsAscii(text) || !IsUtf8(text)) return std::string(text);
  UErrorCode error = U_ZERO_ERROR;
  const icu::Normalizer2* normalizer = form == NormalForm::kComposed
                                           ? icu::Normalizer2::getNFCInstance(error)
                                           : icu::Normalizer2::getNFDInstance(error);
  std::string result;
  icu::StringByteSink<std::string> sink(&result);
  if (U_SUCCESS(error)) normalizer->normalizeUTF8(0, Piece(text), sink, nullptr, error);
  return U_SUCCESS(error) ? result : std::string(text);
}

std::string FoldName(std::string_view text) {
  UErrorCode error = U_ZERO_ERROR;
  const icu::Normalizer2* plain_forms = icu::Normalizer2::getNFKDInstance(error);
  if (U_FAILURE(error) || !IsUtf8(text)) return ToLower(text);
  const icu::UnicodeString letters_and_marks =
      plain_forms->normalize(icu::UnicodeString::fromUTF8(Piece(text)).foldCase(), error);
  icu::UnicodeString letters;
  for (int32_t i = 0; i < letters_and_marks.length(); i = letters_and_marks.moveIndex32(i, 1)) {
    const UChar32 character = letters_and_marks.char32At(i);
    if (plain_forms->getCombiningClass(character) == 0) letters.append(character);
  }
  std::string result;
  return letters.toUTF8String(result);
}

std::string ToLower(std::string_view text) {
  std::string result;
  if (!IsAscii(text) && IsUtf8(text)) {
    UErrorCode error = U_ZERO_ERROR;
    icu::StringByteSink<std::string> sink(&result);
    icu::CaseMap::utf8ToLower("", 0, Piece(text), sink, nullptr, error);
    if (U_SUCCESS(error)) return result;
  }
  result = text;
  for (char& letter : result) {
    if (letter >= 'A' && letter <= 'Z') letter += 'a' - 'A';
  }
  return result;
}

}  // namespace platform
