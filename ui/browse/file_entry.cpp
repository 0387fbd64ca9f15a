#include "ui/browse/file_entry.h"

#include <QHash>

namespace ui {
namespace {

QHash<QString, FileTypeCategory> categoriesByExtension() {
  using enum FileTypeCategory;
  const std::pair<FileTypeCategory, QString> table[] = {
      {image, "jpg jpeg png gif webp heic svg"},
      {video, "mp4 mov avi mkv webm"},
      {audio, "mp3 wav flac aac m4a"},
      {pdf, "pdf"},
      {doc, "doc docx rtf txt md hwp"},
      {spreadsheet, "xlsx xls csv numbers"},
      {presentation, "pptx ppt key keynote"},
      {archive, "zip tar gz 7z rar"},
      {code, "dart py js ts java go rs cpp h swift kt json yaml yml"}};
  QHash<QString, FileTypeCategory> categories;
  for (const auto& [category, extensions] : table) {
    for (const QString& extension : extensions.split(' ')) categories[extension] = category;
  }
  return categories;
}

}  // namespace

FileTypeCategory fileTypeCategoryFromName(const QString& name, bool isDir) {
  if (isDir) {
    const QString lower = name.toLower();
    if (lower.contains("shared") || lower.contains("공유")) return FileTypeCategory::folderShared;
    if (lower.contains("archive") || lower.contains("아카이브")) return FileTypeCategory::folderZip;
    return FileTypeCategory::folder;
  }
  static const auto categories = categoriesByExtension();
  const int dot = name.lastIndexOf('.');
  if (dot < 1) return FileTypeCategory::other;
  return categories.value(name.mid(dot + 1).toLower(), FileTypeCategory::other);
}

QString fileVersionOf(const FileEntry& entry) {
  return QString::number(entry.isDir ? -1 : entry.sizeBytes) + '/' +
         QString::number(entry.modifiedAt.toSecsSinceEpoch());
}

FileEntry makeFileEntry(const QString& folder, const QString& name, bool isDir, qint64 sizeBytes,
                        const QDateTime& modifiedAt, const QString& remoteId) {
  return {.name = name,
          .path = joinBrowsePath(folder, name),
          .isDir = isDir,
          .sizeBytes = sizeBytes,
          .modifiedAt = modifiedAt,
          .typeCategory = fileTypeCategoryFromName(name, isDir),
          .remoteId = remoteId,
          .lowerName = name.toLower()};
}

QString joinBrowsePath(const QString& parent, const QString& name) {
  return parent.isEmpty() || name.isEmpty() ? parent + name : parent + '/' + name;
}

QString browseParentOf(const QString& path) { return path.left(qMax(0, path.lastIndexOf('/'))); }

QString browseBasename(const QString& path) { return path.mid(path.lastIndexOf('/') + 1); }

QStringList browseSegmentsOf(const QString& path) { return path.split('/', Qt::SkipEmptyParts); }

QString browsePathAt(const QString& path, int depth) {
  return browseSegmentsOf(path).mid(0, qMax(0, depth)).join('/');
}

bool browseIsWithin(const QString& path, const QString& folder) {
  return path == folder || path.startsWith(folder + '/');
}

}  // namespace ui
