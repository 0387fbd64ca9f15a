#pragma once

#include <QObject>
#include <QStringList>
#include <vector>

#include "ui/state/task.h"

namespace ui {

// Why a file can't be uploaded.
enum class LocalFileTrouble {
  none,
  badName,     // Its path is not UTF-8: the texts in its record are not exact then.
  unreadable,  // A folder that can't be read, in place of its files.
};

// A file to upload.
struct BrowseLocalFile {
  QString localPath;
  // Its folder as a browser path that begins with the chosen folder's name; "" for a chosen file.
  QString remoteDir;
  QString name;
  qint64 sizeBytes = 0;
  LocalFileTrouble trouble = LocalFileTrouble::none;
};

// The local disk as transfers need it. All runs on workers, since it may be a slow drive itself.
// What can fail throws std::system_error.
class BrowseLocalFs : public QObject {
 public:
  // These three log a failure, and give nothing or false, or do nothing.
  Task<QStringList> namesIn(QString folder);
  Task<bool> isDirectory(QString path);
  Task<> deletePartial(QString path);

  // The files, with size 0 where that can't be read, and then the regular files below the folders.
  // Links below a folder are passed over.
  Task<std::vector<BrowseLocalFile>> walk(QStringList files, QStringList folders);

  // A new empty file beside `path`, whose folder is made if need be.
  Task<QString> createPartial(QString path);
  // Flushes it to the disk and renames it to `path`, or to the next free name. Gives its new path.
  Task<QString> keepPartial(QString partial, QString path);
};

}  // namespace ui
