#include "filesystem/keep/unsent_record.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <map>
#include <set>
#include <utility>

#include "common/files.h"
#include "common/json_object.h"
#include "common/log.h"
#include "common/path.h"
#include "common/text.h"
#include "platform/disk.h"
#include "platform/system.h"
#include "platform/unique_fd.h"

namespace tskeep {
namespace {

constexpr char kData[] = ".data";
constexpr char kRecord[] = ".json";

std::mutex g_folder_mutex;
std::string g_folder;
long long g_last_number = 0;

// Empty without a folder. A folder that could not be listed may have pairs of an earlier mount.
std::string NextStem() {
  std::lock_guard lock(g_folder_mutex);
  if (g_folder.empty()) return "";
  for (;;) {
    const std::string stem = JoinPath(g_folder, std::to_string(++g_last_number));
    const bool is_free =
        access((stem + kRecord).c_str(), F_OK) != 0 && access((stem + kData).c_str(), F_OK) != 0;
    if (is_free) return stem;
  }
}

// A crash between a new pair and the end of the old one leaves both. The older would cut the data,
// which they share, to its size; but after a power cut it may be the only one that was synced.
void RemoveOutdatedPairs(std::vector<std::string>& stems) {
  std::map<ino_t, std::string> best;
  std::set<std::string> outdated;
  for (const std::string& stem : stems) {
    struct stat data;
    if (stat((stem + kData).c_str(), &data) != 0) continue;
    const auto [older, is_first] = best.try_emplace(data.st_ino, stem);
    if (is_first) continue;
    const bool older_is_better =
        ReadUnsentPair(stem).may_be_damaged && !ReadUnsentPair(older->second).may_be_damaged;
    outdated.insert(older_is_better ? stem : std::exchange(older->second, stem));
  }
  for (const std::string& stem : outdated) RemoveUnsentPair(stem);
  std::erase_if(stems, [&](const std::string& stem) { return outdated.contains(stem); });
}

// On a full disk there is still room for an empty record, which saves the data without its name.
bool WriteEmptyRecord(const std::string& stem) {
  return static_cast<bool>(
      platform::UniqueFd(open((stem + kRecord).c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600)));
}

const std::string& ThisBoot() {
  static const std::string boot = platform::BootId();
  return boot;
}

// Data that is not on the disk yet lives as long as the machine runs, so its record names the boot.
bool WriteRecord(const std::string& stem, const UnsentFile& file, Durability data) {
  JsonObject record;
  record.Insert("path", file.path);
  record.Insert("id", file.server_id);
  record.Insert("size", file.size);
  if (data == Durability::kSurvivesProcess) record.Insert("boot", ThisBoot());
  return ReplaceFile(stem + kRecord, record.ToText(), 0600, data);
}

}  // namespace

std::vector<std::string> OpenUnsentFolder(const std::string& folder) {
  namespace fs = std::filesystem;
  std::lock_guard lock(g_folder_mutex);
  g_folder = folder;
  if (folder.empty()) return {};
  if (!CreateDirectoryRecursively(folder, 0700)) {
    TS_LOG(ERROR, kLogFileSystem, "UNSENT cannot make %s (errno %d)", folder.c_str(), errno);
    return {};
  }

  std::set<long long> numbers;
  std::error_code error;
  const fs::directory_iterator entries(folder, error);
  if (error) {
    TS_LOG(ERROR, kLogFileSystem, "UNSENT cannot list %s: %s", folder.c_str(),
           error.message().c_str());
  }
  for (const fs::directory_entry& entry : entries) {
    const fs::path& path = entry.path();
    const std::string name = path.filename();
    const std::optional<long long> number = ParseInteger(path.stem().string());
    const bool is_link = entry.is_symlink(error);  // We make none. Its target isn't ours to cut.
    if (number && !is_link && fs::exists(fs::path(path).replace_extension(kRecord), error)) {
      numbers.insert(*number);
    } else if (!error && ParseInteger(name.substr(0, name.find('.')))) {
      fs::remove(path, error);  // Half of a pair that was being written or removed.
    }
  }

  std::vector<std::string> stems;
  for (const long long number : numbers) {
    stems.push_back(JoinPath(folder, std::to_string(number)));
    g_last_number = std::max(g_last_number, number);
  }
  RemoveOutdatedPairs(stems);
  return stems;
}

UnsentFile ReadUnsentPair(const std::string& stem) {
  const auto record = JsonObject::Parse(ReadWholeFile(stem + kRecord).value_or(""));
  const std::string data = stem + kData;
  struct stat status;
  const long long found = stat(data.c_str(), &status) == 0 ? status.st_size : -1;
  if (!record || record->TextAt("path").empty()) {
    TS_LOG(ERROR, kLogFileSystem, "UNSENT record %s is damaged", stem.c_str());
    return {.path = "/unsent " + get_file_name(stem),
            .size = std::max(found, 0LL),
            .cache_file = data,
            .may_be_damaged = true};
  }
  const long long size = record->NumberAt("size");
  const bool intact = !record->Find("boot") || record->TextAt("boot") == ThisBoot();
  return {.path = record->TextAt("path"),
          .server_id = record->TextAt("id"),
          .size = found < 0 ? size : std::min(size, found),
          .cache_file = data,
          .may_be_damaged = found < size || (!intact && size > 0)};
}

void RemoveUnsentPair(const std::string& stem) {
  for (const char* extension : {kRecord, kData}) {
    if (unlink((stem + extension).c_str()) != 0 && errno != ENOENT) {
      TS_LOG(ERROR, kLogFileSystem, "UNSENT cannot remove %s%s (errno %d)", stem.c_str(), extension,
             errno);
    }
  }
}

bool UnsentRecord::Write(const UnsentFile& file, bool beside_former) {
  std::lock_guard lock(mutex_);
  const bool as_safe = WriteLocked(file);
  if (as_safe && !beside_former) Remove(former_);
  return as_safe;
}

bool UnsentRecord::WriteLocked(const UnsentFile& file) {
  if (pair_) pair_->file.version = file.version;
  if (pair_ && pair_->file == file) return !pair_->synced || SyncPair(*pair_);
  const std::string stem = NextStem();
  if (stem.empty()) return true;

  // The data comes first, so that a record never lacks data that it could have had.
  const bool has_data = !file.cache_file.empty();
  const bool linked = has_data && link(file.cache_file.c_str(), (stem + kData).c_str()) == 0;
  const bool written =
      (linked || !has_data) && WriteRecord(stem, file, Durability::kSurvivesProcess);
  if (!written) {
    TS_LOG(ERROR, kLogFileSystem, "UNSENT cannot record %s (errno %d)", file.path.c_str(), errno);
    if (!linked || !WriteEmptyRecord(stem)) {
      RemoveUnsentPair(stem);
      return false;
    }
  }
  auto pair = std::make_unique<Pair>(stem, written ? file : UnsentFile());
  const bool must_sync = (pair_ && pair_->synced) || (former_ && former_->synced);
  const bool as_safe = !must_sync || SyncPair(*pair);
  Remove(pair_);
  pair_ = std::move(pair);
  return as_safe;
}

bool UnsentRecord::Sync() {
  std::lock_guard lock(mutex_);
  return !pair_ || SyncPair(*pair_);
}

bool UnsentRecord::SyncPair(Pair& pair) {
  // Somebody may have deleted the cache folder since.
  if (pair.synced == pair.file.version && access((pair.stem + kRecord).c_str(), F_OK) == 0) {
    return true;
  }
  int error = platform::FlushFile(pair.stem + kData);
  if (!error && !pair.synced &&
      !WriteRecord(pair.stem, pair.file, Durability::kSurvivesPowerLoss)) {
    error = errno;
    // The data is safe. Its record finds room another time.
    if (error == ENOSPC || error == EDQUOT) return true;
  }
  if (error) {
    TS_LOG(ERROR, kLogFileSystem, "UNSENT cannot sync %s (errno %d)", pair.file.path.c_str(),
           error);
  }
  if (!error) pair.synced = pair.file.version;
  return !error;
}

void UnsentRecord::SetAside() {
  std::lock_guard lock(mutex_);
  Remove(former_);
  former_ = std::move(pair_);
}

void UnsentRecord::BringBack() {
  std::lock_guard lock(mutex_);
  Remove(pair_);
  pair_ = std::move(former_);
}

void UnsentRecord::Drop() {
  std::lock_guard lock(mutex_);
  Remove(pair_);
  Remove(former_);
}

void UnsentRecord::Remove(std::unique_ptr<Pair>& pair) {
  if (pair) RemoveUnsentPair(pair->stem);
  pair.reset();
}

bool UnsentRecord::Exists() const {
  std::lock_guard lock(mutex_);
  return pair_ != nullptr;
}

}  // namespace tskeep
