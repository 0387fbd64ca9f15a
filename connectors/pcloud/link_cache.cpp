#include "connectors/pcloud/link_cache.h"

namespace PCLOUD {
namespace {
constexpr std::time_t kSecondsToSpare = 60;
}

std::optional<std::string> LinkCache::Find(const std::string& path) {
  const std::lock_guard lock(mutex_);
  const auto found = files_.find(path);
  if (found == files_.end() || !found->second.link) return std::nullopt;
  const auto link = *found->second.link;
  if (link->expiry - kSecondsToSpare < std::time(nullptr)) {
    DropLink(found->second);
    return std::nullopt;
  }
  links_.splice(links_.begin(), links_, link);
  return link->url;
}

unsigned long long LinkCache::epoch() const {
  const std::lock_guard lock(mutex_);
  return epoch_;
}

void LinkCache::Put(const std::string& path, std::string url, std::time_t expiry,
                    unsigned long long epoch) {
  const std::lock_guard lock(mutex_);
  if (epoch != epoch_) return;
  File& file = files_[path];
  DropLink(file);
  file.link = links_.insert(links_.begin(), {path, std::move(url), expiry});
  if (links_.size() > kCapacity) DropLink(files_.at(links_.back().path));
}

void LinkCache::Drop(const std::string& path) {
  const std::lock_guard lock(mutex_);
  ++epoch_;
  const auto erase = [this](auto entry) {
    DropLink(entry->second);
    return files_.erase(entry);
  };
  if (const auto own = files_.find(path); own != files_.end()) erase(own);
  const std::string prefix = path + '/';
  for (auto below = files_.lower_bound(prefix);
       below != files_.end() && below->first.starts_with(prefix);) {
    below = erase(below);
  }
}

void LinkCache::Reported(const _FS_FILE_V2& file) {
  const std::lock_guard lock(mutex_);
  const auto [entry, is_new] = files_.try_emplace(file.id);
  File& known = entry->second;
  if (known.size == file.size && known.mtime == file.mtime) return;
  if (!is_new) ++epoch_;
  DropLink(known);
  known.mtime = file.mtime;
  known.size = file.size;
}

void LinkCache::DropLink(File& file) {
  if (file.link) links_.erase(*file.link);
  file.link.reset();
}

}  // namespace PCLOUD
