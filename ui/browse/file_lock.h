// The file-lock service, as the mount service's client library offers it.
#pragma once

#include <QObject>
#include <vector>

#include "ui/state/task.h"

namespace ui {

class Clock;

struct LockedFile {
  QString toString() const;
  bool operator==(const LockedFile&) const = default;

  QString serverPath;  // "/Docs/report.docx"
  QString remoteId;
  QString operatedBy;
  bool lockOwner = false;  // It is the signed-in account's, on whichever device.
  QString deviceGuid;
  QString deviceName;
};

struct LockedFileList {
  // Throws LockedFileListFormatException.
  static LockedFileList parse(const QString& text);

  qint64 numberOfFiles = 0;  // As the service states it.
  std::vector<LockedFile> files;
};

struct LockedFileListFormatException : std::runtime_error {
  explicit LockedFileListFormatException(const std::string& message)
      : runtime_error("LockedFileListFormatException: " + message) {}
};

// The function answered a code other than 0: a ret_code, or a lock_code.
struct TflsFailedException : std::runtime_error {
  TflsFailedException(const std::string& name, int code)
      : runtime_error("TflsFailedException(" + name + ", code=" + std::to_string(code) + ")"),
        code(code) {}

  int code;
};

// It could not be called.
struct TflsSendException : std::runtime_error {
  explicit TflsSendException(const std::string& message)
      : runtime_error("TflsSendException: " + message) {}
};

QString tflsChannelOf(const QString& driveId, bool isTeamDrive, const QString& token);

// Each call runs on a worker and throws one of the two above. They work while the application's
// channel to the mount service is open.
class TflsCalls : public QObject {
 public:
  Task<> createSession(QString channel, QString token);
  // The service counts these from anybody: one too many closes a mounted drive's channel.
  Task<> destroySession(QString channel);
  Task<> lock(QString channel, QString deviceGuid, int driveId, QString serverPath, QString fileId);
  Task<> unlock(QString channel, QString deviceGuid, int driveId, QString serverPath, bool force);
  // As JSON text.
  Task<QString> lockedFileList(QString channel, int driveId);

  // These three never throw. The first names the service's process, whose end has ended its
  // sessions; empty when there is none. The last asks for 5 s.
  Task<QString> service();
  Task<bool> isChannelConnected(QString channel);
  Task<bool> waitChannelConnected(Clock* clock, QString channel);
};

}  // namespace ui
