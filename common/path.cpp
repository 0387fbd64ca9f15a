#include "common/path.h"

#include <algorithm>

namespace {
constexpr std::string_view kSlashes = "/\\";
constexpr size_t kNone = std::string_view::npos;
}  // namespace

std::string remove_head_slashes(std::string_view text) {
  const size_t first = text.find_first_not_of(kSlashes);
  return std::string(first == kNone ? text : text.substr(first));
}

std::string remove_tail_slashes(std::string_view text) {
  const size_t last = text.find_last_not_of(kSlashes);
  return std::string(last == kNone ? text : text.substr(0, last + 1));
}

std::string remove_duplicated_slashes(std::string_view text) {
  std::string result;
  for (const char c : text) {
    if (c != '/' || !result.ends_with('/')) result += c;
  }
  return result;
}

void split_container_name(std::string_view path, std::string& container, std::string& rest) {
  if (path.empty()) return;
  const std::string relative = remove_head_slashes(path);
  const size_t slash = relative.find('/');
  container = relative.substr(0, slash);
  rest = slash == kNone ? "" : relative.substr(slash + 1);
}

std::string get_file_name(std::string_view path) {
  return std::string(path.substr(path.rfind('/') + 1));
}

std::string ParentPath(std::string_view path) {
  const size_t slash = path.rfind('/');
  if (slash == kNone) return {};
  return std::string(path.substr(0, slash == 0 ? 1 : slash));
}

std::string JoinPath(std::string_view folder, std::string_view name) {
  std::string path(folder);
  if (!folder.ends_with('/')) path += '/';
  return path += name;
}

std::optional<std::string> PathBelow(std::string_view root, std::string_view path) {
  while (root.ends_with('/')) root.remove_suffix(1);
  if (!path.starts_with(root)) return std::nullopt;
  path.remove_prefix(root.size());
  if (!root.empty() && !path.empty() && !path.starts_with('/')) return std::nullopt;
  return std::string(path);
}

bool IsPlainName(std::string_view name) {
  return !name.empty() && name != "." && name != ".." && name.find('/') == kNone &&
         name.find('\0') == kNone;
}

std::string CleanLocalName(std::string_view name, size_t room) {
  std::string clean(name);
  std::ranges::replace_if(
      clean, [](char byte) { return byte == '/' || byte == '\0'; }, '_');
  if (!IsPlainName(clean)) return std::string(std::max<size_t>(clean.size(), 1), '_');
  if (clean.size() <= room) return clean;

  constexpr size_t kLongestExtension = 16;
  const size_t dot = clean.rfind('.');
  const size_t tail =
      dot != kNone && clean.size() - dot <= kLongestExtension ? clean.size() - dot : 0;
  size_t head = room - tail;
  while (head > room / 2 && (clean[head] & 0xC0) == 0x80) --head;  // Not inside a character.
  return clean.erase(head, clean.size() - tail - head);
}
