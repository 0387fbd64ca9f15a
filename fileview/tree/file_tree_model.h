#pragma once

#include <QAbstractItemModel>

#include "fileview/tree/file_tree_item.h"

// A drive's folders and files, as far as they have been listed: name, size and modified time.
// GUI thread only.
class FileTreeModel : public QAbstractItemModel {
  Q_OBJECT

 public:
  FileTreeModel(const std::string& root_path, QObject* parent);

  const FileTreeItem::Ptr& GetRootItem() const { return root_; }      // Any thread.
  FileTreeItem::Ptr GetFileTreeItem(const QModelIndex& index) const;  // The root for no index.
  // Null when the item has left the tree, alone or with a folder above it.
  FileTreeItem::Ptr IfPresent(const std::weak_ptr<FileTreeItem>& item) const;
  QModelIndex CreateIndex(const FileTreeItem& item) const;

  // For items that are present. A range outside the rows changes nothing and gives false.
  bool InsertRows(FileTreeItem& folder, int position, const FileRecords& files);
  bool RemoveRows(FileTreeItem& folder, int position, int count);
  void ReplaceRows(FileTreeItem& folder, const FileRecords& files);
  void SetFileLockState(FileTreeItem& item, FILE_LOCK_STATE state);
  void Redraw(const FileTreeItem& item);

  QModelIndex index(int row, int column, const QModelIndex& parent) const override;
  QModelIndex parent(const QModelIndex& index) const override;
  int rowCount(const QModelIndex& parent) const override;
  int columnCount(const QModelIndex& parent) const override;
  bool hasChildren(const QModelIndex& parent) const override;
  QVariant data(const QModelIndex& index, int role) const override;
  QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
  Qt::ItemFlags flags(const QModelIndex& index) const override;

 private:
  FileTreeItem& ItemAt(const QModelIndex& index) const;

  const FileTreeItem::Ptr root_;
};
