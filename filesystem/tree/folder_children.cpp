#include "filesystem/tree/folder_children.h"

#include <utility>

#include "filesystem/tree/file.h"

FolderChildren::Node FolderChildren::Find(const std::string& key) const {
  std::lock_guard lock(lock_);
  const auto found = nodes_.find(key);
  return found == nodes_.end() ? nullptr : found->second;
}

bool FolderChildren::IsEmpty() const {
  std::lock_guard lock(lock_);
  return nodes_.empty();
}

std::vector<FolderChildren::Node> FolderChildren::Snapshot() const {
  std::lock_guard lock(lock_);
  std::vector<Node> children;
  children.reserve(nodes_.size());
  for (const auto& [key, child] : nodes_) children.push_back(child);
  return children;
}

FolderChildren::Map FolderChildren::SnapshotByKey() const {
  std::lock_guard lock(lock_);
  return nodes_;
}

FolderChildren::Node FolderChildren::Put(const std::string& key, Node child) {
  std::lock_guard lock(lock_);
  if (const auto epoch = name_epochs_.find(key); epoch != name_epochs_.end()) ++epoch->second;
  return std::exchange(nodes_[key], std::move(child));
}

FolderChildren::Node FolderChildren::Take(const std::string& key) {
  std::lock_guard lock(lock_);
  auto entry = nodes_.extract(key);
  folder_.listing().NoteChange(key);
  return entry ? std::move(entry.mapped()) : nullptr;
}

FolderChildren::Map FolderChildren::TakeAll() {
  std::lock_guard lock(lock_);
  return std::exchange(nodes_, {});
}

void FolderChildren::Prune(Spare spare, std::vector<Node>& dropped) {
  std::lock_guard lock(lock_);
  const auto count = std::erase_if(nodes_, [&](const auto& entry) {
    if (!entry.second->Prune(spare, dropped)) return false;
    dropped.push_back(entry.second);
    return true;
  });
  if (count > 0) folder_.listing().Forget();
}

unsigned long long FolderChildren::WatchNameEpoch(const std::string& key) {
  std::lock_guard lock(lock_);
  return name_epochs_[key];
}

unsigned long long FolderChildren::NameEpoch(const std::string& key) const {
  std::lock_guard lock(lock_);
  const auto found = name_epochs_.find(key);
  return found == name_epochs_.end() ? 0 : found->second;
}
