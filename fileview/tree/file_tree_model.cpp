#include "fileview/tree/file_tree_model.h"

#include <QDateTime>
#include <QLocale>
#include <QPainter>

#include "common/rfc3339.h"
#include "fileview/parts/file_looks.h"

namespace {

enum Column { kName, kSize, kModified, kColumns };

// By lock state.
constexpr const char* kLockImages[] = {"lock_my_self_16x16.png", "lock_16x16.png",
                                       "lock_folder_16x16.png"};
constexpr const char* kLockTexts[] = {QT_TRANSLATE_NOOP("FileTreeModel", "Locked by you"),
                                      QT_TRANSLATE_NOOP("FileTreeModel", "Locked"),
                                      QT_TRANSLATE_NOOP("FileTreeModel", "Holds locked files")};

QString TextOf(const _FS_FILE_V2& file, int column) {
  if (column == kName) return QString::fromStdString(file.name);
  if (column == kSize) return IsFolder(file) ? "" : FormatSizeForFB(static_cast<double>(file.size));
  const std::optional<time_t> time = ParseRFC3339(file.mtime);
  return time ? QLocale().toString(QDateTime::fromSecsSinceEpoch(*time), QLocale::ShortFormat) : "";
}

QPixmap IconOf(const FileTreeItem& item) {
  const _FS_FILE_V2& file = *item.FileData();
  const QPixmap plain = fileIcon(TextOf(file, kName), static_cast<FILE_ATTRIBUTE>(file.attr));
  if (item.GetFileLockState() == FILE_LOCK_NONE) return plain;
  QPixmap marked(16, 16);
  marked.fill(Qt::transparent);
  QPainter painter(&marked);
  painter.drawPixmap(0, 0, plain);
  painter.drawPixmap(0, 0, QPixmap(BrowserImage(kLockImages[item.GetFileLockState()])));
  painter.end();
  return marked;
}

}  // namespace

FileTreeModel::FileTreeModel(const std::string& root_path, QObject* parent)
    : QAbstractItemModel(parent), root_(std::make_shared<FileTreeItem>(root_path)) {}

FileTreeItem& FileTreeModel::ItemAt(const QModelIndex& index) const {
  return index.isValid() ? *static_cast<FileTreeItem*>(index.internalPointer()) : *root_;
}

FileTreeItem::Ptr FileTreeModel::GetFileTreeItem(const QModelIndex& index) const {
  return ItemAt(index).shared_from_this();
}

FileTreeItem::Ptr FileTreeModel::IfPresent(const std::weak_ptr<FileTreeItem>& item) const {
  const FileTreeItem::Ptr held = item.lock();
  for (FileTreeItem::Ptr above = held; above; above = above->Parent()) {
    if (above == root_) return held;
  }
  return nullptr;
}

QModelIndex FileTreeModel::CreateIndex(const FileTreeItem& item) const {
  if (&item == root_.get()) return {};
  return createIndex(item.ChildNumber(), kName, const_cast<FileTreeItem*>(&item));
}

bool FileTreeModel::InsertRows(FileTreeItem& folder, int position, const FileRecords& files) {
  if (files.empty() || position < 0 || position > folder.ChildCount()) return false;
  beginInsertRows(CreateIndex(folder), position, position + static_cast<int>(files.size()) - 1);
  folder.InsertChildren(position, files);
  endInsertRows();
  return true;
}

bool FileTreeModel::RemoveRows(FileTreeItem& folder, int position, int count) {
  if (count < 1 || position < 0 || position + count > folder.ChildCount()) return false;
  beginRemoveRows(CreateIndex(folder), position, position + count - 1);
  folder.RemoveChildren(position, count);
  endRemoveRows();
  return true;
}

void FileTreeModel::ReplaceRows(FileTreeItem& folder, const FileRecords& files) {
  RemoveRows(folder, 0, folder.ChildCount());
  InsertRows(folder, 0, files);
  Redraw(folder);
}

void FileTreeModel::SetFileLockState(FileTreeItem& item, FILE_LOCK_STATE state) {
  if (std::exchange(item.lock_state_, state) != state) Redraw(item);
}

void FileTreeModel::Redraw(const FileTreeItem& item) {
  if (const QModelIndex at = CreateIndex(item); at.isValid()) emit dataChanged(at, at);
}

QModelIndex FileTreeModel::index(int row, int column, const QModelIndex& parent) const {
  FileTreeItem* child = parent.column() > kName ? nullptr : ItemAt(parent).Child(row);
  return child && column >= 0 && column < kColumns ? createIndex(row, column, child)
                                                   : QModelIndex();
}

QModelIndex FileTreeModel::parent(const QModelIndex& index) const {
  const FileTreeItem::Ptr folder = ItemAt(index).Parent();
  return folder ? CreateIndex(*folder) : QModelIndex();
}

int FileTreeModel::rowCount(const QModelIndex& parent) const {
  return parent.column() > kName ? 0 : ItemAt(parent).ChildCount();
}

int FileTreeModel::columnCount(const QModelIndex&) const { return kColumns; }

// A folder whose rows are unknown offers to be expanded.
bool FileTreeModel::hasChildren(const QModelIndex& parent) const {
  const FileTreeItem& item = ItemAt(parent);
  const bool unknown = parent.column() == kName && IsFolder(*item.FileData()) &&
                       (!item.listing.asked || item.listing.running);
  return unknown || rowCount(parent) > 0;
}

QVariant FileTreeModel::data(const QModelIndex& index, int role) const {
  if (!index.isValid()) return {};
  const FileTreeItem& item = ItemAt(index);
  if (role == Qt::DisplayRole) return TextOf(*item.FileData(), index.column());
  if (role == Qt::DecorationRole && index.column() == kName) return IconOf(item);
  if (role == Qt::TextAlignmentRole && index.column() == kSize)
    return int{Qt::AlignRight} | int{Qt::AlignVCenter};
  if (role == Qt::AccessibleDescriptionRole && item.GetFileLockState() != FILE_LOCK_NONE)
    return tr(kLockTexts[item.GetFileLockState()]);
  return {};
}

QVariant FileTreeModel::headerData(int section, Qt::Orientation orientation, int role) const {
  if (role == Qt::SizeHintRole && section == kName) return QSize(400, 0);
  if (role != Qt::DisplayRole || orientation != Qt::Horizontal) return {};
  return QVariantList{tr("Name"), tr("Size"), tr("Modified")}.value(section);
}

Qt::ItemFlags FileTreeModel::flags(const QModelIndex& index) const {
  return index.isValid() ? Qt::ItemIsSelectable | Qt::ItemIsEnabled : Qt::NoItemFlags;
}
