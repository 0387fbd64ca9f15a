#include "connectors/common/charset.h"

#include <iconv.h>

#include "common/scope_exit.h"

std::optional<std::string> ConvertCharset(const char* to, const char* from,
                                          const std::string& text) {
  const iconv_t converter = iconv_open(to, from);
  if (converter == reinterpret_cast<iconv_t>(-1)) return std::nullopt;
  const ScopeExit close([converter] { iconv_close(converter); });

  constexpr size_t kMostBytesPerByte = 8;  // Room for a shift sequence around each character.
  std::string converted((text.size() + 1) * kMostBytesPerByte, '\0');
  char* input = const_cast<char*>(text.data());
  size_t input_left = text.size();
  char* output = converted.data();
  size_t output_left = converted.size();
  if (iconv(converter, &input, &input_left, &output, &output_left) != 0 ||
      iconv(converter, nullptr, nullptr, &output, &output_left) != 0) {
    return std::nullopt;
  }
  converted.resize(converted.size() - output_left);
  return converted;
}
