// Answers as the expression
//   [_a-z0-9-]+(.[_a-z0-9-]+)*@[a-z0-9-]+(.[a-z0-9-]+)*(.[a-z]{2,4})
// does, in which "." is any character. A regular-expression engine needs exponential time for it.
#include <algorithm>

#include "common/text.h"

namespace {

bool IsLetter(char c) { return c >= 'a' && c <= 'z'; }
bool IsDomainCharacter(char c) { return IsLetter(c) || (c >= '0' && c <= '9') || c == '-'; }
bool IsLocalCharacter(char c) { return IsDomainCharacter(c) || c == '_'; }
bool IsSeparator(char c) { return c != '\n' && c != '\r'; }

// Runs of allowed characters with single others between them.
bool IsWords(std::string_view text, bool (*allowed)(char)) {
  if (text.empty() || !allowed(text.front()) || !allowed(text.back())) return false;
  for (size_t i = 1; i < text.size(); ++i) {
    if (!allowed(text[i]) && (!allowed(text[i - 1]) || !IsSeparator(text[i]))) return false;
  }
  return true;
}

bool IsDomain(std::string_view text) {
  for (size_t ending = 2; ending <= 4 && ending < text.size(); ++ending) {
    const size_t separator = text.size() - ending - 1;
    if (IsSeparator(text[separator]) && std::ranges::all_of(text.substr(separator + 1), IsLetter) &&
        IsWords(text.substr(0, separator), IsDomainCharacter)) {
      return true;
    }
  }
  return false;
}

}  // namespace

bool is_email_valid(const std::string& text) {
  const std::string_view all = text;
  for (size_t at = all.find('@'); at != all.npos; at = all.find('@', at + 1)) {
    if (IsWords(all.substr(0, at), IsLocalCharacter) && IsDomain(all.substr(at + 1))) return true;
  }
  return false;
}
