#pragma once

#include <QDialog>

#include "fileview/parts/remote.h"
#include "fileview/parts/workers.h"

class QTreeWidget;
class QTreeWidgetItem;

// Picks a folder of the drive. A folder is listed each time it is expanded, on one of the caller's
// `workers`; the dialog may go before that has its answer.
class SelectFolder : public QDialog {
  Q_OBJECT

 public:
  SelectFolder(std::shared_ptr<IProtocol_V2> protocol, Workers& workers, QWidget* parent);

  FileRecord GetSelectedFile() const;  // Null when no folder is selected.

 private:
  // Rows are only ever added, and known by their place in `rows_`.
  struct Entry {
    QTreeWidgetItem* item;
    FileRecord folder;
  };

  void FindRoot();
  void OnRoot(const QString& user, const FileRecord& root);
  void AddFolder(QTreeWidgetItem* parent, FileRecord folder, const QString& name);
  void AddNewFolders(int row, const FileRecords& folders);
  void OnFolderExpand(QTreeWidgetItem* item);
  void OnListing(int row, const std::optional<FileRecords>& entries);

  const std::shared_ptr<IProtocol_V2> protocol_;
  QTreeWidget* tree_;
  std::vector<Entry> rows_;
  Workers& workers_;
};
