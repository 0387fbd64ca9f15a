#include "platform/user_defaults.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <charconv>
#include <filesystem>
#include <system_error>

#include "platform/folder_lock.h"
#include "platform/profile.h"
#include "platform/system.h"
#include "platform/unique_fd.h"

namespace platform {
namespace {

constexpr char kSection[] = "General";
// A window writes these, and must not wait for a disk that is busy with a transfer.
constexpr Durability kQuick = Durability::kSurvivesProcess;

[[noreturn]] void Fail(const std::string& path) {
  throw std::system_error(errno, std::generic_category(), path);
}

std::string Folder() {
  const std::string home = UserHome();
  if (home.empty()) throw std::system_error(ENOENT, std::generic_category(), "home folder");
  return home + "/Library/Preferences";
}

std::string FileOf(const std::string& domain) { return Folder() + "/" + domain + ".ini"; }

// An ini line can't hold line ends, nor blanks at its edges. All else stays readable.
std::string Escape(const std::string& text, std::string_view also = {}) {
  std::string escaped;
  for (size_t i = 0; i < text.size(); ++i) {
    const unsigned char c = text[i];
    const bool at_edge = i == 0 || i + 1 == text.size();
    if (c < ' ' || c == '%' || (c == ' ' && at_edge) || also.find(c) != also.npos) {
      escaped += {'%', "0123456789ABCDEF"[c >> 4], "0123456789ABCDEF"[c & 15]};
    } else {
      escaped += text[i];
    }
  }
  return escaped;
}

std::string EscapeKey(const std::string& key) { return Escape(key, "=[;#"); }

std::string Unescape(const std::string& text) {
  std::string plain;
  for (size_t i = 0; i < text.size(); ++i) {
    unsigned char c = text[i];
    if (c == '%' && i + 2 < text.size()) {
      const char* const end = text.data() + i + 3;
      unsigned char code = 0;
      if (std::from_chars(end - 2, end, code, 16).ptr == end) {
        c = code;
        i += 2;
      }
    }
    plain += static_cast<char>(c);
  }
  return plain;
}

}  // namespace

std::optional<std::string> ReadUserDefault(const std::string& domain, const std::string& key) {
  const std::string path = FileOf(domain);
  if (access(path.c_str(), R_OK) != 0 && errno != ENOENT) Fail(path);
  const auto value = ReadProfileValue(kSection, EscapeKey(key), path);
  return value ? std::optional(Unescape(*value)) : std::nullopt;
}

void WriteUserDefault(const std::string& domain, const std::string& key,
                      const std::optional<std::string>& value) {
  const std::string folder = Folder(), path = FileOf(domain);
  std::filesystem::create_directories(folder);
  // On the folder, because each write puts a new file in the old one's place.
  const UniqueFd lock = LockFolder(folder);
  if (!lock) Fail(folder);
  // It holds the sign-in token. A replaced file keeps its mode.
  const UniqueFd file(open(path.c_str(), O_RDONLY | O_CREAT | O_CLOEXEC, 0600));
  if (!file || fchmod(file.get(), 0600) != 0) Fail(path);
  const bool written =
      value ? WritePrivateProfileString(kSection, EscapeKey(key), Escape(*value), path, kQuick)
            : RemoveProfileValue(kSection, EscapeKey(key), path, kQuick);
  if (!written) Fail(path);
}

}  // namespace platform
