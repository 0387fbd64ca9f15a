#include <algorithm>
#include <vector>

#include "common/path.h"
#include "platform/unicode.h"

namespace {

// Works through the pattern once, keeping all places in the name that it can have reached, so that
// no pattern takes more than pattern times name steps.
bool Matches(std::string_view pattern, std::string_view name) {
  const size_t end = name.size(), last_dot = name.rfind('.');
  const auto next_character = [&](size_t at) {
    do ++at;
    while (at < end && (name[at] & 0xC0) == 0x80);
    return at;
  };
  std::vector<char> reached(end + 1), next(end + 1);
  reached[0] = true;
  for (const char symbol : pattern) {
    next.assign(end + 1, false);
    for (size_t at = 0; at <= end; ++at) {
      if (!reached[at]) continue;
      const bool more = at < end, dot = more && name[at] == '.';
      if (symbol == '*' || symbol == '<') {
        next[at] = true;
        if (more && (symbol == '*' || at != last_dot)) reached[next_character(at)] = true;
      } else if ((symbol == '>' && (dot || !more)) || (symbol == '"' && !more)) {
        next[at] = true;
      } else if (more && (symbol == '?' || symbol == '>')) {
        next[next_character(at)] = true;
      } else if (symbol == '"' ? dot : more && name[at] == symbol) {
        next[at + 1] = true;
      }
    }
    if (std::ranges::count(next, true) == 0) return false;
    reached.swap(next);
  }
  return reached[end];
}

}  // namespace

bool IsNameInExpressionA(std::string_view pattern, std::string_view name, bool ignore_case) {
  return ignore_case ? Matches(platform::ToLower(pattern), platform::ToLower(name))
                     : Matches(pattern, name);
}
