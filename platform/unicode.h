// Unicode in file names. A text that is not UTF-8 comes back as it is, apart from ASCII letters.
#pragma once

#include <string>
#include <string_view>

namespace platform {

enum class NormalForm { kComposed, kDecomposed };

std::string Normalize(std::string_view text, NormalForm form);

// The same in every locale.
std::string ToLower(std::string_view text);

// The same text for names that differ only in case, accents or character width.
std::string FoldName(std::string_view text);

bool IsUtf8(std::string_view text);

// With U+FFFD in place of each sequence that is not UTF-8.
std::string ToValidUtf8(std::string_view text);

}  // namespace platform

inline std::string unicodeNFC(std::string_view text) {
  return platform::Normalize(text, platform::NormalForm::kComposed);
}
inline std::string unicodeNFD(std::string_view text) {
  return platform::Normalize(text, platform::NormalForm::kDecomposed);
}
