// What a file held before a program emptied it.
#include <optional>
#include <string>
#include <utility>

#include "filesystem/item/file_cache.h"

AERROR FileCache::EmptyContent() {
  std::unique_lock lock(binding().object_lock);
  if (!binding().object || binding().detached || binding().former) {
    lock.unlock();
    return TruncateCache(0);
  }
  Former former{.object = binding().object, .mode = binding().mode, .is_unsent = IsModified()};
  EditData([&](_FS_FILE_EXT& data) {
    former.size = std::exchange(data.size, 0);
    former.mtime = data.mtime;
  });
  if (const AERROR failure = OpenObjectLocked(kCacheWrite)) {
    binding().object = former.object;
    binding().mode = former.mode;
    EditData([&](_FS_FILE_EXT& data) { data.size = former.size; });
    return failure;
  }
  // What the server has makes room on a full disk for what comes.
  if (!former.is_unsent && former.mode == kCacheWrite &&
      SwitchObject(former.object, kCacheRead, former.size, this) == AERROR::SUCCESS) {
    former.mode = kCacheRead;
  }
  binding().former = std::move(former);
  return AERROR::SUCCESS;
}

bool FileCache::BeginsAsFormerContent(long long length) const {
  std::unique_lock lock(binding().object_lock);
  const auto former = binding().former;
  const std::shared_ptr<ICacheObj> object = binding().object;
  lock.unlock();
  const auto read = [length](const std::shared_ptr<ICacheObj>& source) {
    std::string bytes(length, 0);
    _READDATA request{.buffer = bytes.data(), .length = length};
    const bool is_read = source && source->Read(&request) == AERROR::SUCCESS;
    return is_read && request.done == length ? std::optional(bytes) : std::nullopt;
  };
  return former && read(object) == read(former->object);
}

void FileCache::BringBackFormerContent() {
  std::unique_lock lock(binding().object_lock);
  if (!binding().former) return;
  const Former former = *std::exchange(binding().former, {});
  const auto cut = std::exchange(binding().object, former.object);
  binding().mode = former.mode;
  EditData([&](_FS_FILE_EXT& data) {
    data.size = former.size;
    data.mtime = former.mtime;
  });
  lock.unlock();
  SuspectContent();
  DeleteObject(cut);
  DO_NOTIFY(NE_UPDATECONTENT, BuildPath('/'));
}

std::function<void()> FileCache::ForgetFormerContent() {
  if (!binding_.Find()) return [] {};
  std::lock_guard lock(binding().object_lock);
  const auto former = std::exchange(binding().former, {});
  return [object = former ? former->object : nullptr] { DeleteObject(object); };
}

bool FileCache::HasFormerContent() const {
  if (!binding_.Find()) return false;
  std::lock_guard lock(binding().object_lock);
  return binding().former.has_value();
}

bool FileCache::HasUnsentFormerContent() const {
  if (!binding_.Find()) return false;
  std::lock_guard lock(binding().object_lock);
  return binding().former && binding().former->is_unsent;
}
