#include "platform/profile.h"

#include <strings.h>
#include <sys/stat.h>

#include <algorithm>
#include <climits>
#include <cstring>
#include <fstream>
#include <vector>

namespace {

std::string Strip(const std::string& text) {
  constexpr char kBlanks[] = " \t\r\n";
  const size_t first = text.find_first_not_of(kBlanks);
  if (first == std::string::npos) return {};
  return text.substr(first, text.find_last_not_of(kBlanks) - first + 1);
}

bool SameName(const std::string& a, const std::string& b) {
  return strcasecmp(Strip(a).c_str(), Strip(b).c_str()) == 0;
}

std::vector<std::string> ReadLines(std::ifstream& file) {
  std::vector<std::string> lines;
  for (std::string line; getline(file, line);) lines.push_back(line);
  constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
  if (!lines.empty() && lines[0].starts_with(kByteOrderMark)) {
    lines[0].erase(0, kByteOrderMark.size());
  }
  return lines;
}

// The numbers of the lines that hold the section's head and the key.
struct Place {
  std::optional<size_t> section, key;
};

Place Locate(const std::vector<std::string>& lines, const std::string& section,
             const std::string& key) {
  Place place;
  bool inside = false;
  for (size_t i = 0; i < lines.size() && !place.key; ++i) {
    const std::string line = Strip(lines[i]);
    if (line.starts_with('[')) {
      inside = SameName(line.substr(1, line.find(']') - 1), section);
      if (inside) place.section = i;
    } else if (const size_t equals = line.find('='); inside && equals != std::string::npos) {
      if (SameName(line.substr(0, equals), key)) place.key = i;
    }
  }
  return place;
}

bool WriteLines(const std::vector<std::string>& lines, const std::string& path,
                Durability durability) {
  std::string content;
  for (const std::string& line : lines) content += line + '\n';
  struct stat old;
  return ReplaceFile(path, content, stat(path.c_str(), &old) == 0 ? old.st_mode & 0777 : 0644,
                     durability);
}

}  // namespace

std::optional<std::string> ReadProfileValue(const std::string& section, const std::string& key,
                                            const std::string& path) {
  std::ifstream file(path);
  const std::vector<std::string> lines = ReadLines(file);
  const Place place = Locate(lines, section, key);
  if (!place.key) return std::nullopt;
  const std::string& line = lines[*place.key];
  return Strip(line.substr(line.find('=') + 1));
}

int GetPrivateProfileString(const char* section, const char* key, const char* fallback,
                            char* buffer, int capacity, const std::string& path) {
  if (!buffer || capacity <= 0) return 0;
  const std::string value = ReadProfileValue(section, key, path).value_or(fallback ? fallback : "");
  const size_t length = value.copy(buffer, capacity - 1);
  buffer[length] = '\0';
  return static_cast<int>(length);
}

int GetPrivateProfileInt(const char* section, const char* key, int fallback,
                         const std::string& path) {
  const auto value = ReadProfileValue(section, key, path);
  if (!value) return fallback;
  return static_cast<int>(std::clamp<long>(strtol(value->c_str(), nullptr, 10), INT_MIN, INT_MAX));
}

bool WritePrivateProfileString(const std::string& section, const std::string& key,
                               const std::string& value, const std::string& path,
                               Durability durability) {
  std::ifstream file(path);
  if (!file && errno != ENOENT) return false;  // Its other values would be lost.
  std::vector<std::string> lines = ReadLines(file);
  if (file.bad()) return false;
  const Place place = Locate(lines, section, key);
  const std::string entry = key + "=" + value;
  if (place.key) {
    lines[*place.key] = entry;
  } else if (place.section) {
    lines.insert(lines.begin() + *place.section + 1, entry);
  } else {
    lines.insert(lines.end(), {"[" + section + "]", entry});
  }
  return WriteLines(lines, path, durability);
}

bool RemoveProfileValue(const std::string& section, const std::string& key, const std::string& path,
                        Durability durability) {
  std::ifstream file(path);
  if (!file) return errno == ENOENT;
  std::vector<std::string> lines = ReadLines(file);
  if (file.bad()) return false;
  const Place place = Locate(lines, section, key);
  if (!place.key) return true;
  lines.erase(lines.begin() + *place.key);
  return WriteLines(lines, path, durability);
}
