#pragma once

#include <QAbstractTableModel>
#include <vector>

struct LockedFileInfo {
  QString path, locked_by, device;
  bool exists;  // On the storage.
};

// The table of the locked-files window. GUI thread only.
class LockedFileModel : public QAbstractTableModel {
  Q_OBJECT

 public:
  using QAbstractTableModel::QAbstractTableModel;

  void AddData(LockedFileInfo file);
  void RemoveData(const QString& path);  // Every row of it.

  int rowCount(const QModelIndex& parent) const override;
  int columnCount(const QModelIndex& parent) const override;
  QVariant data(const QModelIndex& index, int role) const override;
  QVariant headerData(int section, Qt::Orientation orientation, int role) const override;

 private:
  std::vector<LockedFileInfo> rows_;
};
