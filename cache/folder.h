#pragma once

#include <atomic>
#include <deque>
#include <memory>
#include <mutex>
#include <string>

#include "platform/unique_fd.h"

namespace cache {

using Descriptor = std::shared_ptr<platform::UniqueFd>;

// The folder of the cache files. A drive has far more of them than a process may have open, so the
// folder owns the descriptors and keeps only the latest; users hold them weakly between two uses.
class Folder {
 public:
  explicit Folder(std::string path) : path_(std::move(path)) {}

  const std::string& path() const { return path_; }

  // Both give null, with errno set, on failure. Create makes an empty file with a name of its own.
  Descriptor Create(std::string* file_path);
  Descriptor Open(const std::string& file_path);

  void Close(const Descriptor& descriptor);

 private:
  Descriptor OpenAndKeep(const std::string& file_path, int flags);

  const std::string path_;
  std::atomic<unsigned long long> last_name_ = 0;

  std::mutex mutex_;
  std::deque<Descriptor> open_;  // Oldest first.
};

}  // namespace cache
