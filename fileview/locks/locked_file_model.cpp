#include "fileview/locks/locked_file_model.h"

#include "fileview/parts/file_looks.h"

namespace {

enum Column { kPath, kLockedBy, kDevice, kStatus, kColumns };

}  // namespace

void LockedFileModel::AddData(LockedFileInfo file) {
  beginInsertRows({}, rowCount({}), rowCount({}));
  rows_.push_back(std::move(file));
  endInsertRows();
}

void LockedFileModel::RemoveData(const QString& path) {
  for (int row = rowCount({}) - 1; row >= 0; --row) {
    if (rows_[row].path != path) continue;
    beginRemoveRows({}, row, row);
    rows_.erase(rows_.begin() + row);
    endRemoveRows();
  }
}

int LockedFileModel::rowCount(const QModelIndex& parent) const {
  return parent.isValid() ? 0 : static_cast<int>(rows_.size());
}

int LockedFileModel::columnCount(const QModelIndex&) const { return kColumns; }

QVariant LockedFileModel::data(const QModelIndex& index, int role) const {
  if (!index.isValid()) return {};
  const LockedFileInfo& file = rows_.at(index.row());
  const int column = index.column();
  if (role == Qt::DisplayRole) {
    return QVariantList{file.path, file.locked_by, file.device, file.exists ? "" : tr("Missing")}
        .value(column);
  }
  if (role == Qt::DecorationRole && column == kPath) return fileIcon(file.path, kAttrFile);
  if (role == Qt::DecorationRole && column == kStatus && !file.exists)
    return QPixmap(":/Tessara3/Resources/x-mark-4-16.png");
  if (role == Qt::TextAlignmentRole && (column == kLockedBy || column == kDevice))
    return int{Qt::AlignCenter};
  return {};
}

QVariant LockedFileModel::headerData(int section, Qt::Orientation orientation, int role) const {
  if (role != Qt::DisplayRole || orientation != Qt::Horizontal) return {};
  return QVariantList{tr("Path"), tr("Locked by"), tr("Device"), tr("Status")}.value(section);
}
