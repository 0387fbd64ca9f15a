#include "ui/drives/mount_targets.h"

#include "common/path.h"
#include "common/places.h"
#include "ui/log/ts_log.h"

namespace ui {

QString currentOsUser() {
  static const QString user = QString::fromStdString(GetUserName());
  return user;
}

QString osxMountPath(const QString& name, const QString& user) {
  return "/Volumes/" + name + '_' + user;
}

bool isSafeMountName(const QString& name) {
  return !name.contains(QChar::Null) && IsPlainName(name.toStdString());
}

std::optional<QString> mountTargetOf(const Drive& drive) {
  if (isSafeMountName(drive.name)) return osxMountPath(drive.name, currentOsUser());
  TsLog::w("ipc",
           "드라이브 이름을 마운트 경로로 만들 수 없다 — 연결하지 않는다 (id=" + drive.id + ")");
  return std::nullopt;
}

QStringList mountNameOverrideCandidates(const QString& name, const QStringList& otherNames) {
  QStringList candidates;
  for (int number = 2; number <= 5 && isSafeMountName(name); ++number) {
    const QString candidate = name + ' ' + QString::number(number);
    if (!otherNames.contains(candidate, Qt::CaseInsensitive)) candidates << candidate;
  }
  return candidates;
}

std::optional<QString> otherNameMountTargetOf(const Drive& drive, const QStringList& otherNames) {
  const QStringList candidates = mountNameOverrideCandidates(drive.name, otherNames);
  if (candidates.isEmpty()) return std::nullopt;
  return osxMountPath(candidates.first(), currentOsUser());
}

}  // namespace ui
