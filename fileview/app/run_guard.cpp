#include "fileview/app/run_guard.h"

#include <QCryptographicHash>
#include <QDateTime>
#include <QDir>
#include <QStandardPaths>
#include <QSysInfo>

namespace {

constexpr int kReclaimWaitMs = 1000;
constexpr int kUnparsableGraceSeconds = 4;  // Its owner may still be writing it.

QString GenerateKeyHash(const QString& key) {
  return QCryptographicHash::hash(key.toUtf8(), QCryptographicHash::Sha1).toHex();
}

QString LockFilePath(const QString& key) {
  const QString data = QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation);
  const QString folder = data + "/orvel/runguard";
  const bool usable = !data.isEmpty() && QDir().mkpath(folder);
  return (usable ? folder : QDir::tempPath()) + "/" + GenerateKeyHash(key) + ".lock";
}

bool IsFromOtherMachine(const QString& path, const QString& lock_host) {
  QFile file(path);
  const QByteArray theirs =
      file.open(QFile::ReadOnly) ? file.readAll().split('\n').value(3).trimmed() : QByteArray();
  const QByteArray ours = QSysInfo::machineUniqueId();
  if (!theirs.isEmpty() && !ours.isEmpty()) return theirs != ours;
  return !lock_host.isEmpty() && lock_host != QSysInfo::machineHostName();
}

}  // namespace

RunGuard::RunGuard(const QString& key) : path_(LockFilePath(key)), lock_(path_) {
  lock_.setStaleLockTime(0);
}

bool RunGuard::TryToRun() {
  const auto may_reclaim = [this] {
    return lock_.error() == QLockFile::LockFailedError && ShouldReclaim();
  };
  if (lock_.isLocked() || lock_.tryLock()) return true;
  if (!may_reclaim()) return false;

  // Asked again in turn, or the slower of two would remove the lock that the other has just taken.
  QLockFile reclaiming(path_ + ".rmlock");
  if (!reclaiming.tryLock(kReclaimWaitMs)) return false;
  if (lock_.tryLock()) return true;
  return may_reclaim() && lock_.removeStaleLockFile() && lock_.tryLock();
}

bool RunGuard::IsAnotherRunning() {
  if (lock_.isLocked()) return false;
  const bool was_free = TryToRun();
  Release();
  return !was_free;
}

void RunGuard::Release() { lock_.unlock(); }

bool RunGuard::ShouldReclaim() const {
  qint64 process = 0;
  QString host, application;
  return lock_.getLockInfo(&process, &host, &application) ? IsFromOtherMachine(path_, host)
                                                          : IsUnparsableLockOld();
}

bool RunGuard::IsUnparsableLockOld() const {
  const QDateTime written = QFileInfo(path_).lastModified();
  return written.isValid() &&
         written.secsTo(QDateTime::currentDateTime()) > kUnparsableGraceSeconds;
}
