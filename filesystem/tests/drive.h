// A drive that this process really mounts, set up as the mount service does it. One at a time.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/json_object.h"
#include "filesystem/file_system_api.h"
#include "filesystem/tests/event_log.h"
#include "filesystem/tests/memory_server.h"
#include "filesystem/tests/watchdog.h"
#include "tests/support/recording_log.h"
#include "tests/support/support.h"

namespace test {

struct DriveOptions {
  MOUNTTYPE flags = MT_NETWORK_DRIVE;
  // Lines for the section FILESYSTEM of tsfs.ini. They go before "upload_retry_backoff=20".
  std::string ini;
  unsigned long long cache_limit = 1ULL << 30;
  std::string keep_root;  // Empty: beside the cache.
};

// Its log is printed when the test has failed; TS_TEST_DEBUG=1 adds the DEBUG lines.
class Drive {
 public:
  Drive();
  ~Drive();  // Unmounts by force.

  // Mounts it again after an unmount: with an empty cache, after keeping what was left unsent.
  // Throws when it fails.
  void Mount(std::shared_ptr<IProtocol_V2> connector, const DriveOptions& options = {});
  bool IsMounted() const { return file_system_ != nullptr; }
  // What the service's "disconnect" does; a refusal leaves it mounted.
  AERROR Unmount(bool force);
  // What the service's end does.
  AERROR EndSession();
  // The system takes the volume off, as `umount` does. Unmount then waits for the drive's end.
  void Eject();

  // Whether, within 30 s, all but `open_files` have been released and the server has been told
  // everything, or has refused it.
  [[nodiscard]] bool Settle(size_t open_files = 0);
  // A closed file counts until the kernel has released it.
  size_t OpenFiles() const;

  const std::string& path() const { return mount_point_; }
  std::string operator/(const std::string& name) const { return mount_point_ + "/" + name; }
  IFileSystem_V2* operator->() const { return file_system_; }
  EventLog& events() { return *events_; }
  std::string log() const { return log_.Text(); }
  std::string cache_folder() const { return folder_ / "cache"; }

  // The lines of the keep folder's journals, oldest first; one that doesn't parse throws.
  std::vector<JsonObject> Journal() const;
  // The newest kept copy of each file, by its path on the drive ("docs/a.txt").
  Tree Kept() const;

 private:
  void BindCacheAndQueues(unsigned long long cache_limit);
  void Unbind();
  AERROR Forget(AERROR result);  // Of an unmount.

  const TempDir folder_;
  const std::string mount_point_ = folder_ / "drive";
  std::string keep_root_;
  RecordingLog log_;
  const std::shared_ptr<EventLog> events_ = std::make_shared<EventLog>(mount_point_);
  std::shared_ptr<IAsyncQ> data_queue_, meta_queue_;
  IFileSystem_V2* file_system_ = nullptr;
  std::optional<Watchdog> watchdog_;
};

// All that is below the folder, on any disk.
Tree ReadTree(const std::string& folder);
// The folder's names, sorted; one that can't be read fails the test.
std::vector<std::string> Names(const std::string& folder);

}  // namespace test
