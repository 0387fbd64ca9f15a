// Where a drive is mounted.
#pragma once

#include <QStringList>
#include <optional>

#include "ui/drives/drive.h"

namespace ui {

// The login name: the mount-point helper accepts no other.
QString currentOsUser();
QString osxMountPath(const QString& name, const QString& user);  // "/Volumes/Work_alice"
bool isSafeMountName(const QString& name);

// Nothing for a name that can't be a folder's.
std::optional<QString> mountTargetOf(const Drive& drive);

// "Work 2" to "Work 5", without those that another drive has.
QStringList mountNameOverrideCandidates(const QString& name, const QStringList& otherNames);
// The path for the first of them.
std::optional<QString> otherNameMountTargetOf(const Drive& drive, const QStringList& otherNames);

}  // namespace ui
