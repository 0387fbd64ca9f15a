#include "common/passphrase.h"

#include <fcntl.h>
#include <sys/stat.h>

#include "common/crypto.h"
#include "common/files.h"
#include "common/path.h"
#include "common/places.h"
#include "common/text.h"
#include "platform/folder_lock.h"
#include "platform/profile.h"

namespace {

constexpr char kSection[] = "KEYS";

std::optional<std::string> Stored(const std::string& name, const std::string& path) {
  const auto value = ReadProfileValue(kSection, name, path);
  return value && !value->empty() ? value : std::nullopt;
}

}  // namespace

std::optional<std::string> GetPassphrase(const std::string& name) {
  const std::string path = GetSettingsPath("keys.ini");
  if (path.empty()) return std::nullopt;
  if (auto stored = Stored(name, path)) return stored;
  if (!CreateDirectoryRecursively(ParentPath(path))) return std::nullopt;

  // The folder carries the lock, since each write replaces the file.
  const platform::UniqueFd lock = platform::LockFolder(ParentPath(path));
  if (!lock) return std::nullopt;
  // A file that is there but can't be opened must not pass for an empty one.
  const platform::UniqueFd file(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
  if (!file || fchmod(file.get(), 0600) != 0) return std::nullopt;
  if (auto stored = Stored(name, path)) return stored;
  const std::string fresh = AsciiUpper(NewUUID());
  if (!WritePrivateProfileString(kSection, name, fresh, path)) return std::nullopt;
  return fresh;
}
