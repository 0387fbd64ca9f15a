// Where and how the content of a failed upload is saved on the local disk.
#pragma once

#include <QStringList>
#include <map>

#include "ui/browse/conflict_name_resolver.h"

namespace ui {

// Without empty parts, ".", ".." and drive letters, so that it stays below any folder.
QStringList sanitizeSegments(const QString& originPath);
// Empty when the folder is, or when no segment remains.
QString saveTargetFor(const QString& folder, const QString& originPath);

// The rest touches the disk: use it on a worker. Failures are thrown as std::exception.

// Throws for one that is not absolute or that lies, links resolved, on the drive itself.
void checkSaveTarget(const QString& target, const QString& mountPoint);
void makeParentFolder(const QString& target);

// The targets of one batch. None is an existing file, or one that the batch has been given before.
class FreeSaveTargets {
 public:
  // `wanted`, or a numbered name beside it. Its folder exists afterwards.
  QString claim(const QString& wanted);

 private:
  std::map<QString, ConflictNameResolver> folders_;
};

// A file at `target` is replaced only by a whole copy.
void copyFromDrive(const QString& source, const QString& target);

}  // namespace ui
