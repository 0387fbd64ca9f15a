#include "fileview/transfers/local_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <filesystem>
#include <mutex>
#include <set>

#include "common/files.h"
#include "common/path.h"
#include "common/text.h"
#include "platform/disk.h"
#include "platform/unique_fd.h"

namespace fs = std::filesystem;

namespace {

// It lies beside its folder, where no remote name can meet it.
constexpr char kNoteSuffix[] = ".downloaded";
// What it says until the download has ended: nobody was shown the file yet.
constexpr char kUnfinished[] = "unfinished";

std::mutex in_use_mutex;
std::set<std::string> folders_in_use;

// The temporary folder is shared with other users, who may have put something in our place.
std::optional<std::string> BrowserTempFolder() {
  const std::string own =
      QFile::encodeName(QDir::tempPath()).toStdString() + "/tessara-" + std::to_string(geteuid());
  struct stat status;
  if ((mkdir(own.c_str(), 0700) != 0 && errno != EEXIST) || lstat(own.c_str(), &status) != 0 ||
      !S_ISDIR(status.st_mode) || status.st_uid != geteuid() || (status.st_mode & 0077))
    return std::nullopt;
  return own + "/Orvel/Tessara/FileBrowser/";
}

std::optional<std::vector<fs::path>> EntriesOf(const std::string& folder) try {
  return std::vector<fs::path>(fs::directory_iterator(folder), fs::directory_iterator());
} catch (const fs::filesystem_error&) {
  return std::nullopt;
}

// Differs after an edit, and after a save that replaces the file or puts another beside it.
std::optional<std::string> Fingerprint(const std::vector<fs::path>& entries) try {
  std::string print;
  for (const fs::path& entry : entries) {
    print += string_format("%ju %jd %s\n", fs::file_size(entry),
                           intmax_t{fs::last_write_time(entry).time_since_epoch().count()},
                           entry.filename().c_str());
  }
  return print;
} catch (const fs::filesystem_error&) {
  return std::nullopt;
}

bool RemoveIfUntouched(const std::string& folder) {
  const std::string note = folder + kNoteSuffix;
  std::error_code error;
  if (fs::exists(folder, error)) {
    const auto entries = EntriesOf(folder);
    if (!entries) return false;
    for (const fs::path& entry : *entries) {
      if (platform::IsOpenSomewhere(entry)) return false;
    }
    // A missing note proves nothing: the system's cleaner takes it before a copy edited since.
    const auto noted = ReadWholeFile(note);
    const bool untouched = noted && (*noted == kUnfinished || noted == Fingerprint(*entries));
    if (!untouched && !entries->empty()) return false;
    // One by one: what is saved there meanwhile makes the folder stay.
    for (const fs::path& entry : *entries) fs::remove(entry, error);
    fs::remove(folder, error);
  }
  if (!error) fs::remove(note, error);
  return !error;
}

}  // namespace

std::optional<std::string> GetDownloadPath(const std::string& folder, const std::string& name) {
  for (long long number = 0;; ++number) {
    const std::string mark = number ? "(" + std::to_string(number) + ")" : "";
    const std::string clean = CleanLocalName(name, NAME_MAX - mark.size());
    const size_t dot = std::min(clean.rfind('.'), clean.size());
    const std::string path = JoinPath(folder, clean.substr(0, dot) + mark + clean.substr(dot));
    const platform::UniqueFd file(
        open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
    if (file.get() >= 0) return path;
    if (errno != EEXIST) return std::nullopt;
  }
}

std::shared_ptr<OpenedCopy> OpenedCopy::Make(const std::string& name) {
  const auto base = BrowserTempFolder();
  if (!base || !CreateDirectoryRecursively(*base, 0700)) return nullptr;
  std::string folder = *base + "XXXXXX";
  {
    const std::lock_guard lock(in_use_mutex);
    if (!mkdtemp(folder.data())) return nullptr;
    folders_in_use.insert(folder);
  }
  const std::shared_ptr<OpenedCopy> copy(new OpenedCopy(folder));
  if (!ReplaceFile(folder + kNoteSuffix, kUnfinished, 0600)) return nullptr;
  copy->path_ = GetDownloadPath(folder, name).value_or("");
  return copy->path_.empty() ? nullptr : copy;
}

void OpenedCopy::DeleteTempFiles() {
  const auto base = BrowserTempFolder();
  if (!base) return;
  const std::lock_guard lock(in_use_mutex);
  for (std::string entry : EntriesOf(*base).value_or(std::vector<fs::path>())) {
    if (entry.ends_with(kNoteSuffix)) entry.resize(entry.rfind('.'));
    if (!folders_in_use.contains(entry)) RemoveIfUntouched(entry);
  }
}

OpenedCopy::~OpenedCopy() {
  const std::lock_guard lock(in_use_mutex);
  folders_in_use.erase(folder_);
}

bool OpenedCopy::NoteDownloaded() const {
  const auto print = Fingerprint({path_});
  return print && ReplaceFile(folder_ + kNoteSuffix, *print, 0600);
}

bool OpenedCopy::Remove() const { return RemoveIfUntouched(folder_); }
