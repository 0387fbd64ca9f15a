#include "fileview/tree/file_tree_item.h"

#include "common/path.h"

FileTreeItem::FileTreeItem(const std::string& root_path)
    : path_(root_path == "/" ? "" : root_path) {}

FileTreeItem::FileTreeItem(FileRecord file, const Ptr& parent)
    : file_(std::move(file)),
      path_(JoinPath(parent->path_.empty() ? "/" : parent->path_, file_->name)),
      parent_(parent) {}

FileTreeItem* FileTreeItem::Child(int row) const {
  return row >= 0 && row < ChildCount() ? children_[row].get() : nullptr;
}

std::vector<FileTreeItem::Ptr> FileTreeItem::Children() const {
  const std::lock_guard lock(children_mutex_);
  return children_;
}

FileRecords FileTreeItem::ChildRecords() const {
  FileRecords records;
  for (const Ptr& child : children_) records.push_back(child->file_);
  return records;
}

FileTreeItem::Ptr FileTreeItem::FindItemFromID(const std::string& id) const {
  const std::vector<Ptr> children = Children();
  for (const Ptr& child : children) {
    if (child->file_->id == id) return child;
  }
  for (const Ptr& child : children) {
    if (Ptr below = IsFolder(*child->file_) ? child->FindItemFromID(id) : nullptr) return below;
  }
  return nullptr;
}

void FileTreeItem::InsertChildren(int position, const FileRecords& files) {
  std::vector<Ptr> items;
  for (const FileRecord& file : files)
    items.push_back(std::make_shared<FileTreeItem>(file, shared_from_this()));
  const std::lock_guard lock(children_mutex_);
  children_.insert(children_.begin() + position, items.begin(), items.end());
  Renumber(position);
}

void FileTreeItem::RemoveChildren(int position, int count) {
  const std::lock_guard lock(children_mutex_);
  const auto first = children_.begin() + position;
  for (auto child = first; child != first + count; ++child) (*child)->SetParent(nullptr);
  children_.erase(first, first + count);
  Renumber(position);
}

void FileTreeItem::Renumber(int from) {
  for (int row = from; row < ChildCount(); ++row) children_[row]->row_ = row;
}
