#include "filesystem/engine/handle_table.h"

#include "filesystem/item/file_handles.h"

unsigned long long HandleTable::Add(Pointer handle) {
  std::lock_guard lock(mutex_);
  handle->id = ++last_id_;
  handles_[last_id_] = std::move(handle);
  return last_id_;
}

HandleTable::Pointer HandleTable::Find(unsigned long long id) const {
  std::lock_guard lock(mutex_);
  const auto entry = handles_.find(id);
  return entry == handles_.end() ? nullptr : entry->second;
}

HandleTable::Pointer HandleTable::Take(unsigned long long id) {
  std::lock_guard lock(mutex_);
  auto entry = handles_.extract(id);
  return entry ? std::move(entry.mapped()) : nullptr;
}

bool HandleTable::Replace(const Pointer& old, Pointer replacement) {
  std::lock_guard lock(mutex_);
  const auto entry = handles_.find(old->id);
  if (entry == handles_.end() || entry->second != old) return false;
  replacement->id = old->id;
  entry->second = std::move(replacement);
  return true;
}

std::vector<HandleTable::Pointer> HandleTable::All() const {
  std::lock_guard lock(mutex_);
  std::vector<Pointer> all;
  for (const auto& [id, handle] : handles_) all.push_back(handle);
  return all;
}
