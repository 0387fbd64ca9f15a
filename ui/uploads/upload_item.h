// One upload of a mounted drive, or one transfer of the browser that is shown like it.
#pragma once

#include <QString>
#include <chrono>
#include <memory>
#include <optional>

namespace ui {

enum class UploadStatus { waiting, uploading, failed };
enum class UploadDirection { upload, download };
enum class UploadAction { cancel, retry, saveAs };
// Where the content of a failed upload is, once the drive no longer has it.
enum class UploadRecovery { none, kept, lost };

// The cause of one that has failed only for now: the drive sends it when the server answers again.
inline constexpr char kAwaitsServer[] = "awaits_server";

struct UploadItem {
  // One that the drive no longer has can only be taken off the list, and needs no drive for that.
  bool canCommand() const {
    return recovery != UploadRecovery::none || (!id.isEmpty() && !mountPoint.isEmpty());
  }
  bool isFailed() const { return status == UploadStatus::failed; }
  bool operator==(const UploadItem&) const = default;

  QString originPath;  // The key: "<drive>/<path in it>". The next four are empty until known.
  QString path;
  QString driveLabel;
  QString id;
  QString mountPoint;
  UploadStatus status = UploadStatus::waiting;
  UploadDirection direction = UploadDirection::upload;
  qint64 total = 0;
  qint64 sent = 0;
  double speed = 0;      // Bytes a second.
  QString errorMessage;  // As a rule "AERROR::" and a code's name.
  QString errorDetail;   // The connector's own word on it.
  QString errorCause;    // The service's word for what the code doesn't tell; else empty.
  std::optional<std::chrono::system_clock::time_point> finishedAt;  // Never of a failed one.
  bool busy = false;                                                // A command for it is running.
  bool saving = false;
  QString savedPath;  // Empty unless it has been saved.
  std::optional<UploadAction> failedAction;
  bool failedNeedsMount = false;
  UploadRecovery recovery = UploadRecovery::none;
  QString recoveredPath;
};

// A change makes a new object, so that snapshots share the rest and compare by address.
using UploadItemPtr = std::shared_ptr<const UploadItem>;

// The last part that is not empty, between slashes or backslashes; else the path itself.
QString uploadFileName(const QString& path);

double uploadProgress(const UploadItem& item);  // From 0 to 1.
QString formatUploadSpeed(double bytesPerSecond);

}  // namespace ui
