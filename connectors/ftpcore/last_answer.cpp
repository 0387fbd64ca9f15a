#include "connectors/ftpcore/last_answer.h"

#include "common/text.h"

namespace _FTP {

void LastAnswer::Hear(std::string_view line) {
  constexpr size_t kCodeLength = 3;
  const bool is_first = open_code_.empty();
  const std::string code = is_first ? std::string(line.substr(0, kCodeLength)) : open_code_;
  const bool goes_on = line.starts_with(code + "-");
  const bool is_refusal = code.starts_with('4') || code.starts_with('5');
  if (is_first && goes_on) open_code_ = code;
  // A line between may begin with anything else, and is indented where that is a number.
  if (!is_first && line.starts_with(code + " ")) open_code_.clear();
  if (!is_first && is_refusal) return;
  words_ = Trimmed(line);
  if (is_refusal && goes_on) words_[kCodeLength] = ' ';
}

std::optional<long long> LastAnswer::TransferSize() const {
  const size_t begin = words_.rfind('(') + 1, end = words_.rfind(" bytes)");
  if (!words_.starts_with("150 ") || begin == 0 || end == words_.npos || end < begin)
    return std::nullopt;
  return ParseInteger(words_.substr(begin, end - begin));
}

}  // namespace _FTP
