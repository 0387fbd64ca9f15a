/*
 * Mounts the file system inside the test's own process and takes it down again. Mount writes the
 * settings, sorts out what an earlier mount left, binds the cache and queues, and only then hands
 * over the connector. Unmount and EndSession undo the bindings through Forget, unless uploads keep
 * the drive mounted. Settle polls the engine until its work is done, while Journal and Kept read
 * back what was put into the recovery folder.
 */
#include "filesystem/tests/drive.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <iostream>
#include <stdexcept>

#include "cache/cache.h"
#include "common/text.h"
#include "filesystem/engine/file_system.h"
#include "platform/mounts.h"

namespace test {
namespace {

namespace fs = std::filesystem;

constexpr char kDriveName[] = "Work";
// Only a hang takes so long. Under a sanitizer on a busy machine git may take minutes.
constexpr std::chrono::seconds kLongestMount{450};
constexpr size_t kLogShown = 30'000;

// Throws, so that a failed step ends the setup at once, with a message that starts with the step's
// name. The inner parentheses make a std::string first, as two character pointers can't be added.
void Require(AERROR result, const char* step) {
  if (result != AERROR::SUCCESS)
    throw std::runtime_error(step + (": " + std::string(GetAERRORA(result))));
}

std::shared_ptr<IAsyncQ> NewQueue(int threads, int running_cap) {
  IAsyncQ* queue = nullptr;
  InitAsyncQ(threads, &queue, running_cap);
  return ShareRefObject(queue);
}

std::vector<fs::path> Batches(const std::string& keep_root) {
  std::error_code missing;
  // With an error code, a folder that does not exist yet gives an empty range. Without it the
  // constructor would throw.
  const fs::directory_iterator entries(fs::path(keep_root) / kDriveName, missing);
  std::vector<fs::path> batches(begin(entries), end(entries));
  // Directory order is unspecified, and the readers below rely on a fixed one.
  std::ranges::sort(batches);
  return batches;
}

std::vector<JsonObject> JournalOf(const fs::path& batch) {
  std::vector<JsonObject> lines;
  if (!Exists(batch / "kept.jsonl")) return lines;
  for (const std::string& line : tokenize(ReadFile(batch / "kept.jsonl"), '\n')) {
    if (!line.empty()) lines.emplace_back(line);
  }
  return lines;
}

}  // namespace

Drive::Drive() : log_(getenv("TS_TEST_DEBUG") ? LOGLEVEL::DEBUG : LOGLEVEL::MESSAGE) {
  FS_BindLogger(kFileSystemLoggerKind, &log_);
}

Drive::~Drive() {
  // The logger stays bound during this unmount, so the log printed after a failure covers it too.
  if (IsMounted()) Unmount(true);
  FS_UnbindLogger();
  if (!testing::Test::HasFailure()) return;
  const std::string text = log();
  // Shows the end of the log. Of 50,000 characters the first 20,000 are skipped, and of 500 none,
  // as the smaller of the two sizes keeps the subtraction from wrapping around.
  std::cerr << text.substr(text.size() - std::min(text.size(), kLogShown));
}

void Drive::Mount(std::shared_ptr<IProtocol_V2> connector, const DriveOptions& options) {
  WriteFile(folder_ / "tsfs.ini", "[FILESYSTEM]\n" + options.ini + "\nupload_retry_backoff=20\n");
  setenv("TS_TSFS_INI", (folder_ / "tsfs.ini").c_str(), 1);
  keep_root_ = options.keep_root.empty() ? folder_ / "Recovered" : options.keep_root;

  Require(FS_Initialize("Tessara3"), "FS_Initialize");
  FS_SetDefaultUploadRetryCount(2);
  FS_SetUploadKeepPath(keep_root_.c_str(), kDriveName);
  // Has to come before the loop, which empties the cache folder. The loop passes over "unsent", so
  // content that was never uploaded is not thrown away with the cached copies.
  FS_KeepLeftovers(cache_folder().c_str());
  for (const fs::path& entry : fs::directory_iterator(cache_folder())) {
    if (entry.filename() != "unsent") fs::remove_all(entry);
  }
  BindCacheAndQueues(options.cache_limit);

  const AERROR mounted = ::Mount(mount_point_.c_str(), kDriveName, options.flags, &file_system_,
                                 nullptr, nullptr, nullptr, nullptr);
  // Require leaves by an exception, so the bindings have to be undone first.
  if (mounted != AERROR::SUCCESS) Unbind();
  Require(mounted, "Mount");
  watchdog_.emplace(mount_point_, kLongestMount);
  if (connector->GetFeature() & kFeatureAsyncListing) connector->SetOpt("async_filelist", "on");
  Require(file_system_->SetFSEvent(events_), "SetFSEvent");
  // The connector is moved away here, so its features have to be read before this line.
  Require(file_system_->AddProtocol(std::move(connector), nullptr), "AddProtocol");
}

void Drive::BindCacheAndQueues(unsigned long long cache_limit) {
  // The cache and the file system get raw pointers to these queues. The members own them and must
  // live until Unbind has taken the pointers back.
  data_queue_ = NewQueue(4, 2);
  meta_queue_ = NewQueue(16, 0);
  Cache_BindDataAsyncQ(data_queue_.get());
  Cache_BindMetaAsyncQ(meta_queue_.get());
  ICache_V2* cache = nullptr;
  Require(InitCache(cache_folder().c_str(), cache_limit, &cache), "InitCache");
  FS_BindCache(cache);
  FS_BindDataAsyncQ(data_queue_.get());
  FS_BindMetaAsyncQ(meta_queue_.get());
}

void Drive::Unbind() {
  FS_UnbindCache();
  FS_UnbindDataAsyncQ();
  FS_UnbindMetaAsyncQ();
  // The cache goes while its queues still exist, and the queues are let go last.
  ReleaseCache(cache_folder().c_str());
  Cache_UnbindDataAsyncQ();
  Cache_UnbindMetaAsyncQ();
  data_queue_.reset();
  meta_queue_.reset();
}

AERROR Drive::Unmount(bool force) { return Forget(::Unmount(mount_point_.c_str(), force)); }

AERROR Drive::EndSession() { return Forget(FS_FinishUploadsAndUnmount(mount_point_.c_str())); }

AERROR Drive::Forget(AERROR result) {
  // The drive is still mounted in this case, so everything has to stay in place for another try.
  // After any other result, even a failure, the object counts as unmounted.
  if (result == AERROR::FS_UNMOUNT_EXIST_UPLOADING) return result;
  file_system_ = nullptr;
  watchdog_.reset();
  Unbind();
  return result;
}

// Unmounts from the system's side, as a user would, and waits until the file system is no longer
// registered. The bindings stay, so Unmount still has to be called afterwards.
void Drive::Eject() {
  // The kernel lets go of a closed file a moment after the close has returned.
  EXPECT_TRUE(Eventually([&] { return platform::Unmount(mount_point_, false) == 0; }));
  EXPECT_TRUE(Eventually([&] { return !FS_GetFileSystemImpl(mount_point_.c_str()); }));
}

// Needs a mounted drive. A test that keeps files open passes their number, or this would wait in
// vain and return false.
bool Drive::Settle(size_t open_files) {
  const auto idle = [&] {
    const auto& drive = *static_cast<FileSystem*>(file_system_);
    return drive.CountOpenFiles() <= open_files && !drive.HasNodesWithJobs() &&
           drive.GetPendingWork().server_operations == 0;
  };
  // Twice, as the end of a server operation may hand work back to a node.
  return Eventually([&] { return idle() && idle(); });
}

size_t Drive::OpenFiles() const { return static_cast<FileSystem*>(file_system_)->CountOpenFiles(); }

std::vector<JsonObject> Drive::Journal() const {
  std::vector<JsonObject> lines;
  for (const fs::path& batch : Batches(keep_root_)) {
    std::ranges::move(JournalOf(batch), std::back_inserter(lines));
  }
  return lines;
}

Tree Drive::Kept() const {
  Tree kept;
  for (const fs::path& batch : Batches(keep_root_)) {
    for (const JsonObject& line : JournalOf(batch)) {
      if (line.TextAt("event") != "kept") continue;
      // The recorded path starts with a slash, which is cut off: "/doc" becomes "doc". If a path
      // occurs more than once, the last batch in order wins.
      kept[line.TextAt("path").substr(1)] = ReadFile(batch / line.TextAt("file"));
    }
  }
  return kept;
}

Tree ReadTree(const std::string& folder) {
  Tree tree;
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder)) {
    const std::string path = entry.path().lexically_relative(folder);
    if (entry.is_directory()) {
      // Merely naming the key creates an empty entry, so a folder "report" shows up as "report/"
      // even if nothing is in it.
      tree[path + "/"];
    } else {
      tree[path] = ReadFile(entry.path());
    }
  }
  return tree;
}

std::vector<std::string> Names(const std::string& folder) {
  std::vector<std::string> names;
  for (const fs::path& entry : fs::directory_iterator(folder)) names.push_back(entry.filename());
  std::ranges::sort(names);
  return names;
}

}  // namespace test
