#include "cache/folder.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>

namespace cache {
namespace {

constexpr size_t kMostOpenFiles = 128;

}  // namespace

Descriptor Folder::Create(std::string* file_path) {
  for (;;) {
    // A file that an earlier process left may be the only copy of something.
    const std::string candidate = path_ + "/" + std::to_string(++last_name_) + ".cache";
    Descriptor descriptor = OpenAndKeep(candidate, O_CREAT | O_EXCL);
    if (descriptor) *file_path = candidate;
    if (descriptor || errno != EEXIST) return descriptor;
  }
}

Descriptor Folder::Open(const std::string& file_path) { return OpenAndKeep(file_path, 0); }

void Folder::Close(const Descriptor& descriptor) {
  std::lock_guard lock(mutex_);
  std::erase(open_, descriptor);
}

Descriptor Folder::OpenAndKeep(const std::string& file_path, int flags) {
  platform::UniqueFd fd(open(file_path.c_str(), O_RDWR | O_CLOEXEC | flags, S_IRUSR | S_IWUSR));
  if (!fd) return nullptr;
  auto descriptor = std::make_shared<platform::UniqueFd>(std::move(fd));
  Descriptor oldest;  // Closed after the lock is released.
  std::lock_guard lock(mutex_);
  open_.push_back(descriptor);
  if (open_.size() > kMostOpenFiles) {
    oldest = std::move(open_.front());
    open_.pop_front();
  }
  return descriptor;
}

}  // namespace cache
