#include "connectors/ftpcore/last_answer.h"

#include "common/text.h"

namespace _FTP {

void LastAnswer::Hear(std::string_view line) {
  constexpr size_t kCodeLength = 3;
  const std::string text = Trimmed(line);
  const std::string code = text.substr(0, kCodeLength);
  const bool goes_on = text.substr(0, kCodeLength + 1) == code + "-";
  const bool is_first = open_code_.empty();
  const bool is_refusal = code.starts_with('4') || code.starts_with('5');
  if (is_first && goes_on) open_code_ = code;
  if (!is_first && code == open_code_ && !goes_on) open_code_.clear();
  if (!is_first && is_refusal) return;
  words_ = text;
  if (is_refusal && goes_on) words_[kCodeLength] = ' ';
}

}  // namespace _FTP
