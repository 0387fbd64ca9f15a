// The items of a browser listing, and their paths: the names below the drive's root, joined by "/",
// without one at either end. The root is "". A "\" is an ordinary character.
#pragma once

#include <QDateTime>
#include <QString>
#include <QStringList>
#include <QVector>
#include <memory>

namespace ui {

enum class FileTypeCategory {
  folder,
  folderShared,
  folderZip,
  image,
  video,
  audio,
  pdf,
  doc,
  spreadsheet,
  presentation,
  archive,
  code,
  other
};

// By the name alone.
FileTypeCategory fileTypeCategoryFromName(const QString& name, bool isDir);

struct FileEntry {
  QString name;
  QString path;
  bool isDir = false;
  qint64 sizeBytes = 0;
  QDateTime modifiedAt;
  FileTypeCategory typeCategory = FileTypeCategory::other;
  QString remoteId;   // The storage's; empty when unknown.
  QString lowerName;  // What sorting and filtering compare.

  bool operator==(const FileEntry&) const = default;
};

// Differs between two listings when the file was written in between.
QString fileVersionOf(const FileEntry& entry);

// With the path, the category and the lower-case name worked out.
FileEntry makeFileEntry(const QString& folder, const QString& name, bool isDir, qint64 sizeBytes,
                        const QDateTime& modifiedAt, const QString& remoteId = {});

// Snapshots share their entries, and the list itself until it changes.
using FileEntryRef = std::shared_ptr<const FileEntry>;
using FileEntries = QVector<FileEntryRef>;

QString joinBrowsePath(const QString& parent, const QString& name);
QString browseParentOf(const QString& path);
QString browseBasename(const QString& path);
QStringList browseSegmentsOf(const QString& path);
// The ancestor with that many segments.
QString browsePathAt(const QString& path, int depth);
// Whether `path` is `folder`, which is not the root, or lies below it.
bool browseIsWithin(const QString& path, const QString& folder);

}  // namespace ui
