#include "filesystem/base/exact_path.h"

#include <algorithm>

#include "common/text.h"
#include "platform/unicode.h"

namespace {

bool IsAtOrBelow(std::string_view path, std::string_view top) {
  return EqualsIgnoreCase(path.substr(0, top.size()), top) &&
         (path.size() == top.size() || path[top.size()] == '/');
}

template <class Letter>
std::basic_string<Letter> AfterLast(const Letter* path, const Letter* separators) {
  if (!path || !separators) return {};
  return path + (std::basic_string_view(path).find_last_of(separators) + 1);
}

}  // namespace

std::string ToExactPath(const char* path, bool keep_case) {
  const std::string_view whole = OrEmpty(path);
  std::string exact;
  exact.reserve(whole.size());
  for (auto begin = whole.begin(); begin != whole.end();) {
    const auto end = std::find_if(begin, whole.end(), [](char c) { return c == '/' || c == '\\'; });
    const std::string_view component(begin, end);
    begin = end == whole.end() ? end : end + 1;
    if (component == "..") {
      exact.resize(GetParentPath(exact).size());
    } else if (!component.empty() && component != ".") {
      if (!exact.empty()) exact += '/';
      exact += keep_case ? std::string(component) : platform::ToLower(component);
    }
  }
  return exact;
}

std::string ToExactPath(std::wstring_view path, bool keep_case) {
  return ToExactPath(ws2s(std::wstring(path)).c_str(), keep_case);
}

std::string_view GetObjectName(std::string_view path) { return path.substr(path.rfind('/') + 1); }

std::string GetObjectName(const char* path, const char* separators) {
  return AfterLast(path, separators);
}

std::wstring GetObjectName(const wchar_t* path, const wchar_t* separators) {
  return AfterLast(path, separators);
}

std::string_view GetParentPath(std::string_view path) {
  const size_t slash = path.rfind('/');
  return path.substr(0, slash == std::string_view::npos ? 0 : slash);
}

bool IsMountTrashPath(std::string_view exact_path) { return IsAtOrBelow(exact_path, ".trashes"); }

bool IsHiddenMountPath(std::string_view exact_path) {
  return IsMountTrashPath(exact_path) || IsAtOrBelow(exact_path, ".fseventsd");
}
