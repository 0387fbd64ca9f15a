#include "filesystem/keep/copy_name.h"

#include <climits>

#include "common/path.h"
#include "common/text.h"

namespace tskeep {
namespace {

constexpr int kLastNumber = 999;
constexpr size_t kLongestExtension = 32;  // What is longer is no extension worth saving.

bool ContinuesLetter(char byte) { return (byte & 0xC0) == 0x80; }

// `name` with `suffix` before its extension, in at most NAME_MAX bytes.
std::string Fit(const std::string& name, const std::string& suffix = {}) {
  size_t dot = name.rfind('.');
  if (dot == 0 || dot == name.npos || name.size() - dot > kLongestExtension) dot = name.size();
  const std::string tail = suffix + name.substr(dot);
  size_t length = std::min(dot, NAME_MAX - tail.size());
  while (length > 0 && length < dot && ContinuesLetter(name[length])) --length;
  return name.substr(0, length) + tail;
}

}  // namespace

std::string LocalNameOf(const std::string& path) {
  std::string local;
  for (const std::string& name : tokenize(path, '/')) {
    if (name == "..") return {};
    if (IsPlainName(name)) local += (local.empty() ? "" : "/") + Fit(name);
  }
  return local;
}

std::string FirstFreeName(const std::string& wanted,
                          const std::function<bool(const std::string&)>& is_taken) {
  if (!is_taken(wanted)) return wanted;
  for (int number = 2; number <= kLastNumber; ++number) {
    const std::string name = Fit(get_file_name(wanted), " (" + std::to_string(number) + ")");
    const std::string path = JoinPath(ParentPath(wanted), name);
    if (!is_taken(path)) return path;
  }
  return {};
}

}  // namespace tskeep
