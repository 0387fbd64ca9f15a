#include "filesystem/engine/failed_puts.h"

void FailedPuts::Note(const std::string& path, long long size) {
  std::lock_guard lock(mutex_);
  std::erase_if(notes_, [](const auto& note) { return !note.second.IsLive(); });
  notes_[path] = {platform::Now(), size};
}

bool FailedPuts::Has(const std::string& path) const {
  std::lock_guard lock(mutex_);
  const auto note = notes_.find(path);
  return note != notes_.end() && note->second.IsLive();
}

bool FailedPuts::Take(const std::string& path, long long& size) {
  std::lock_guard lock(mutex_);
  const auto note = notes_.extract(path);
  if (!note) return false;
  size = note.mapped().size;
  return note.mapped().IsLive();
}
