#include "filesystem/keep/keep_store.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <map>
#include <mutex>
#include <set>
#include <vector>

#include "common/files.h"
#include "common/json_object.h"
#include "common/log.h"
#include "common/path.h"
#include "filesystem/keep/copy_name.h"
#include "platform/disk.h"
#include "platform/unique_fd.h"

namespace tskeep {
namespace {

constexpr char kJournalName[] = "kept.jsonl";
// The user interface leaves it in a batch that it has shown, and never looks there again.
constexpr char kSeenMark[] = ".seen";
constexpr char kPartialName[] = ".tessara-keep.part";
constexpr char kCopied[] = "copy";
constexpr unsigned long long kSpareBytes = 256 << 20;
constexpr long long kCopyPiece = 1 << 20;

std::string LocalTime(time_t time, const char* format) {
  tm fields = {};
  char text[64];
  return {text, strftime(text, sizeof text, format, localtime_r(&time, &fields))};
}

bool Exists(const std::string& path) {
  struct stat status;
  return lstat(path.c_str(), &status) == 0;
}

// Negative also for a link: what it leads to is no copy of ours, to be cut.
long long SizeOf(const std::string& path) {
  struct stat status;
  return lstat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode) ? status.st_size : -1;
}

bool LieOnOneDisk(const std::string& one, const std::string& other) {
  struct stat first, second;
  return stat(one.c_str(), &first) == 0 && stat(other.c_str(), &second) == 0 &&
         first.st_dev == second.st_dev;
}

// Whether a folder above `relative` is a link, and what is written there would land elsewhere.
bool IsBehindLink(const std::string& folder, const std::string& relative) {
  for (std::string above = ParentPath(relative); !above.empty(); above = ParentPath(above)) {
    struct stat status;
    if (lstat(JoinPath(folder, above).c_str(), &status) == 0 && S_ISLNK(status.st_mode))
      return true;
  }
  return false;
}

// Cuts a longer file to `size`; removes one that is shorter or can't be cut.
bool FitOrRemove(const std::string& path, long long size) {
  const long long found = SizeOf(path);
  if (found == size || (found > size && truncate(path.c_str(), size) == 0)) return true;
  unlink(path.c_str());
  return false;
}

// The files of one drive.
class Store {
 public:
  std::string root;
  std::string drive;
  std::string batch;  // Empty until it is first needed.

  Outcome Keep(const Request& request);
  bool Append(JsonObject record);

 private:
  void ChooseBatch();
  Outcome Place(const Request& request, const char** how);
  const char* Copy(const Request& request, const std::string& destination) const;

  // An unmount tries a file more than once; the user is told once.
  std::set<std::string> refusals_told_;
};

std::mutex g_mutex;
std::string g_root, g_drive;
std::map<std::string, Store> g_stores;  // By drive: a mount also keeps what others have left.

Store& StoreOf(const std::string& drive) {
  Store& store = g_stores[drive];
  store.root = g_root;
  store.drive = drive;
  return store;
}

// Nobody else writes to a batch, not even the process of another drive of the same name.
void Store::ChooseBatch() {
  if (!batch.empty() && !Exists(JoinPath(batch, kSeenMark))) return;
  refusals_told_.clear();
  const std::string folder = JoinPath(root, drive);
  // What fails here fails again, and is told, when the first file is placed.
  static_cast<void>(CreateDirectoryRecursively(folder, 0700));
  time_t stamp = time(nullptr);
  do {
    batch = JoinPath(folder, LocalTime(stamp++, "%Y-%m-%d %H%M%S"));
  } while (mkdir(batch.c_str(), 0700) != 0 && errno == EEXIST);
}

bool Store::Append(JsonObject record) {
  if (batch.empty()) ChooseBatch();
  record.Insert("drive", drive);
  record.Insert("at", LocalTime(time(nullptr), "%Y-%m-%dT%H:%M:%S%z"));
  const std::string line = record.ToText() + "\n";
  const std::string path = JoinPath(batch, kJournalName);

  platform::UniqueFd journal;
  if (CreateDirectoryRecursively(batch, 0700)) {
    journal.reset(open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600));
  }
  const off_t end = journal ? lseek(journal.get(), 0, SEEK_END) : -1;
  if (end >= 0 && write(journal.get(), line.data(), line.size()) == std::ssize(line)) return true;
  TS_LOG(ERROR, kLogFileSystem, "UPLOAD-KEEP could not write %s (errno %d)", path.c_str(), errno);
  // Half a line would spoil the next one too.
  if (end >= 0 && ftruncate(journal.get(), end) != 0) {
    TS_LOG(ERROR, kLogFileSystem, "UPLOAD-KEEP %s ends in half a line", path.c_str());
  }
  return false;
}

// Null, or why there is no copy.
const char* Store::Copy(const Request& request, const std::string& destination) const {
  const std::optional<platform::DiskSpace> space = platform::GetDiskSpace(batch);
  if (space && space->available < request.size + kSpareBytes) {
    // A link takes no room. It can be made once nobody changes the source any more; if nobody does
    // already, there can be none.
    const bool link_follows = !request.source_is_final && LieOnOneDisk(request.source, batch);
    return link_follows ? kNeedsCopy : "no_space";
  }

  const std::string partial = JoinPath(batch, kPartialName);
  unlink(partial.c_str());
  // The copy may soon be the only one, so it must be on the disk.
  const AERROR result = request.reader(partial);
  if (result == AERROR::SUCCESS && SizeOf(partial) == request.size &&
      platform::FlushFile(partial) == 0 && rename(partial.c_str(), destination.c_str()) == 0) {
    if (platform::FlushFolder(ParentPath(destination)) == 0) return nullptr;
    unlink(destination.c_str());
  }
  unlink(partial.c_str());
  return result == AERROR::CANCEL ? kNeedsCopy : "copy_failed";
}

Outcome Store::Place(const Request& request, const char** how) {
  const std::string relative = LocalNameOf(request.path);
  if (relative.empty()) return {.reason = "bad_path"};
  if (IsBehindLink(batch, relative)) {  // One that was kept.
    batch.clear();
    ChooseBatch();
  }
  const std::string wanted = JoinPath(batch, relative);
  if (!CreateDirectoryRecursively(ParentPath(wanted), 0700)) return {.reason = "mkdir_failed"};

  const std::string destination = FirstFreeName(wanted, [this](const std::string& path) {
    const auto is = [&](const char* name) { return path == JoinPath(batch, name); };
    return Exists(path) || is(kJournalName) || is(kSeenMark) || is(kPartialName);
  });
  if (destination.empty()) return {.reason = "name_taken"};

  if (!request.link_target.empty()) {
    *how = "link";
    if (symlink(request.link_target.c_str(), destination.c_str()) == 0) return {destination};
    return {.reason = "copy_failed"};
  }
  *how = "clone";
  const std::string& source = request.source;
  if (request.source_is_final && link(source.c_str(), destination.c_str()) == 0 &&
      FitOrRemove(destination, request.size)) {
    return {.copy = destination};
  }
  if (CloneCompleteFile(source, destination, request.size)) return {.copy = destination};

  *how = kCopied;
  if (!request.reader) return {.reason = kNeedsCopy};
  const char* failure = Copy(request, destination);
  return failure ? Outcome{.reason = failure} : Outcome{.copy = destination};
}

Outcome Store::Keep(const Request& request) {
  ChooseBatch();
  const char* how = "";
  Outcome outcome = Place(request, &how);
  if (outcome.reason == kNeedsCopy) return outcome;

  JsonObject record;
  record.Insert("path", request.path);
  record.Insert("size", request.size);
  record.Insert("new_file", request.new_file);
  if (!outcome.copy.empty()) {
    record.Insert("file", outcome.copy.substr(batch.size() + 1));
    record.Insert("how", how);
    if (request.may_be_damaged) outcome.reason = "damaged";
  }
  if (!outcome.reason.empty()) {
    record.Insert("event", "not_kept");
    record.Insert("reason", outcome.reason);
    TS_LOG(ERROR, kLogFileSystem,
           "UPLOAD-KEEP NOT kept path=%s size=%lld reason=%s (tessara3#1245)", request.path.c_str(),
           request.size, outcome.reason.c_str());
  } else {
    record.Insert("event", "kept");
    TS_LOG(WARNING, kLogFileSystem,
           "UPLOAD-KEEP kept path=%s size=%lld how=%s to=%s (tessara3#1245)", request.path.c_str(),
           request.size, how, outcome.copy.c_str());
  }
  const std::string text = record.ToText();
  const bool is_told = refusals_told_.contains(text);
  outcome.in_journal = is_told || Append(record);
  // The user may have been shown the batch while this file was copied into it.
  if (!is_told) unlink(JoinPath(batch, kSeenMark).c_str());
  // The cache, and what it is still known by there, may lie on another disk and go first.
  if (std::string_view(how) == kCopied && platform::FlushFile(JoinPath(batch, kJournalName)) != 0)
    outcome.in_journal = false;
  if (outcome.in_journal && outcome.copy.empty()) refusals_told_.insert(text);
  return outcome;
}

}  // namespace

void Configure(const std::string& root, const std::string& drive) {
  std::lock_guard lock(g_mutex);
  g_root = root;
  g_drive = drive.empty() ? "drive" : drive;
  g_stores.clear();
  if (root.empty()) {
    TS_LOG(MESSAGE, kLogFileSystem, "UPLOAD-KEEP off (tessara3#1245)");
  } else {
    TS_LOG(MESSAGE, kLogFileSystem, "UPLOAD-KEEP on root=%s drive=%s (tessara3#1245)", root.c_str(),
           g_drive.c_str());
  }
}

bool IsConfigured() {
  std::lock_guard lock(g_mutex);
  return !g_root.empty();
}

std::string ConfiguredDrive() {
  std::lock_guard lock(g_mutex);
  return g_drive;
}

Outcome Keep(const Request& request) {
  std::lock_guard lock(g_mutex);
  return g_root.empty() ? Outcome()
                        : StoreOf(request.drive.empty() ? g_drive : request.drive).Keep(request);
}

void NoteServer(const std::string& path, const std::string& outcome, long long server_size,
                long long sent) {
  JsonObject record;
  record.Insert("event", "server");
  record.Insert("path", path);
  record.Insert("server", outcome);
  record.Insert("sent", sent);
  if (server_size >= 0) record.Insert("server_size", server_size);
  std::lock_guard lock(g_mutex);
  if (!g_root.empty()) StoreOf(g_drive).Append(record);
}

bool CloneCompleteFile(const std::string& source, const std::string& destination, long long size) {
  return !source.empty() && platform::CloneFile(source, destination) == 0 &&
         FitOrRemove(destination, size);
}

AERROR CopyFile(const std::string& source, long long size, const std::string& destination,
                const std::stop_token& stop) {
  const platform::UniqueFd from(open(source.c_str(), O_RDONLY | O_CLOEXEC));
  const platform::UniqueFd to(
      open(destination.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
  if (!from || !to) return AERROR::FILE_OPEN_FAILED;
  std::vector<char> piece(kCopyPiece);
  for (long long offset = 0; offset < size; offset += kCopyPiece) {
    if (stop.stop_requested()) return AERROR::CANCEL;
    const long long length = std::min(kCopyPiece, size - offset);
    if (platform::ReadAt(from.get(), piece.data(), length, offset) != length) {
      return AERROR::FILE_READ_FAILED;
    }
    if (platform::WriteAt(to.get(), piece.data(), length, offset) != 0) {
      return AERROR::FILE_WRITE_FAILED;
    }
  }
  return AERROR::SUCCESS;
}

}  // namespace tskeep
