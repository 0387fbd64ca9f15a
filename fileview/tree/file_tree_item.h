#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "fileview/parts/remote.h"

enum FILE_LOCK_STATE : int {
  FILE_LOCK_MINE = 0,    // By this user, from this device.
  FILE_LOCK_OTHER = 1,   // By somebody else, or from another device.
  FILE_LOCK_FOLDER = 2,  // A folder with a lock in it, at any depth.
  FILE_LOCK_NONE = 3,
};

// One row of the browser's tree, or its root. Its parent owns it; whoever else remembers it holds
// it weakly, and asks the model whether it is still in the tree. Only the model changes the tree.
// It belongs to the GUI thread, but any thread may call FileData, Children and FindItemFromID.
class FileTreeItem : public std::enable_shared_from_this<FileTreeItem> {
 public:
  using Ptr = std::shared_ptr<FileTreeItem>;

  // How far a folder's rows can be trusted.
  struct Listing {
    bool asked = false;     // Else its rows are unknown, and it can be expanded.
    bool running = false;   // The answer to the last request is still to come.
    bool outdated = false;  // A change was reported since that request.
    int number = 0;         // Of the last request.
  };

  explicit FileTreeItem(const std::string& root_path);
  FileTreeItem(FileRecord file, const Ptr& parent);

  const FileRecord& FileData() const { return file_; }  // Null for the root.
  // On the storage, as the lock server knows it. Empty for a root that is the storage's own.
  const std::string& GetFilePath() const { return path_; }

  Ptr Parent() const { return parent_.lock(); }  // Null for the root, and once it is removed.
  int ChildNumber() const { return row_; }
  int ChildCount() const { return static_cast<int>(children_.size()); }
  FileTreeItem* Child(int row) const;  // Null outside the rows.
  std::vector<Ptr> Children() const;
  FileRecords ChildRecords() const;

  // Among its children, or else at any depth below them.
  Ptr FindItemFromID(const std::string& id) const;

  FILE_LOCK_STATE GetFileLockState() const { return lock_state_; }

  Listing listing;

 private:
  friend class FileTreeModel;

  void InsertChildren(int position, const FileRecords& files);
  void RemoveChildren(int position, int count);
  void SetParent(const Ptr& parent) { parent_ = parent; }  // Its path stays.
  void Renumber(int from);

  const FileRecord file_;
  const std::string path_;
  std::weak_ptr<FileTreeItem> parent_;
  int row_ = 0;
  FILE_LOCK_STATE lock_state_ = FILE_LOCK_NONE;
  mutable std::mutex children_mutex_;  // For changing them, and for reading on other threads.
  std::vector<Ptr> children_;
};
