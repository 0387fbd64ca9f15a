#include "filesystem/engine/lock_table.h"

#include "common/json_object.h"

void LockTable::Lock(const std::string& path, std::string operated_by, bool by_self) {
  std::lock_guard lock(mutex_);
  locks_[path] = {std::move(operated_by), by_self};
}

AERROR LockTable::Unlock(const std::string& path, bool by_self, bool force) {
  std::lock_guard lock(mutex_);
  const auto entry = locks_.find(path);
  if (entry == locks_.end()) return AERROR::FILE_NOT_FOUND;
  if (by_self && !force && !entry->second.by_self) return AERROR::ACCESS_DENIED;
  locks_.erase(entry);
  return AERROR::SUCCESS;
}

void LockTable::Clear() {
  std::lock_guard lock(mutex_);
  locks_.clear();
}

std::string LockTable::ToJson() const {
  std::lock_guard lock(mutex_);
  JsonObject files;
  for (const auto& [path, locked] : locks_) {
    JsonObject file;
    file.Insert("by_self", locked.by_self);
    file.Insert("operated_by", locked.operated_by);
    file.Insert("path", path);
    files.InsertArrayItem(file);
  }
  JsonObject list;
  list.Insert("files", files);
  list.Insert("number_of_files", locks_.size());
  return list.ToText();
}

AERROR LockTable::CheckPathNotLocked(const std::string& path, bool strict) const {
  std::lock_guard lock(mutex_);
  const auto entry = locks_.find(path);
  const bool locked = entry != locks_.end() && (strict || !entry->second.by_self);
  return locked ? AERROR::ACCESS_VIOLATION : AERROR::SUCCESS;
}

std::optional<std::string> LockTable::FindOtherHolder(const std::string& path) const {
  std::lock_guard lock(mutex_);
  const auto entry = locks_.find(path);
  if (entry == locks_.end() || entry->second.by_self) return std::nullopt;
  return entry->second.operated_by;
}

AERROR LockTable::IsLockedFileInFolder(const std::string& folder, bool strict) const {
  std::lock_guard lock(mutex_);
  for (const char separator : {'/', ':'}) {
    const std::string prefix = folder + separator;
    for (auto entry = locks_.lower_bound(prefix);
         entry != locks_.end() && entry->first.starts_with(prefix); ++entry) {
      if (strict || !entry->second.by_self) return AERROR::ACCESS_VIOLATION;
    }
  }
  return AERROR::SUCCESS;
}
