#pragma once

#include <QDialog>

#include "fileview/parts/remote.h"
#include "fileview/parts/workers.h"

class QTreeWidget;
class QTreeWidgetItem;

// Picks a folder of the drive. A folder is listed each time it is expanded; the dialog's end waits
// for the listings that are running.
class SelectFolder : public QDialog {
  Q_OBJECT

 public:
  SelectFolder(std::shared_ptr<IProtocol_V2> protocol, QWidget* parent);

  FileRecord GetSelectedFile() const;  // Null when no folder is selected.

 protected:
  bool event(QEvent* event) override;

 private:
  // Rows are only ever added, and known by their place in `rows_`.
  struct Entry {
    QTreeWidgetItem* item;
    FileRecord folder;
  };

  void FindRoot();
  void OnRoot(const QString& user, const FileRecord& root);
  void AddFolder(QTreeWidgetItem* parent, FileRecord folder, const QString& name);
  void AddNewFolders(QTreeWidgetItem* parent, const FileRecords& folders);
  void OnFolderExpand(QTreeWidgetItem* item);
  void OnListingEnded(int row, bool failed);

  const std::shared_ptr<IProtocol_V2> protocol_;
  QTreeWidget* tree_;
  std::vector<Entry> rows_;
  Workers workers_;
};
