#include "ui/uploads/upload_event.h"

#include "ui/util/json_fields.h"

namespace ui {
namespace {

using enum UploadEventKind;

UploadItem merged(const UploadItem* previous, const JsonObject& data, UploadEventKind kind) {
  UploadItem item;
  if (previous) {
    item = *previous;
  } else {
    item.originPath = textOrEmpty(data, "origin_path");
    item.status = kind < failed ? UploadStatus::uploading : UploadStatus::failed;
  }
  const auto take = [&](QString& field, const char* name) {
    if (QString text = textOrEmpty(data, name); !text.isEmpty()) field = std::move(text);
  };
  // A save's events have the path inside the drive there.
  if (kind < saveBegin || item.path.isEmpty()) take(item.path, "path");
  take(item.driveLabel, "drive_label");
  take(item.id, "id");
  take(item.mountPoint, "mount_point");
  return item;
}

}  // namespace

QString uploadEventKey(const FsEvent& event) { return textOrEmpty(event.raw, "data/origin_path"); }

UploadEventKind uploadEventKind(const FsEvent& event) {
  if (event.cmd != "fs_event" || uploadEventKey(event).isEmpty()) return unrelated;
  const QString status = textOrEmpty(event.raw, "data/status");
  if (event.method == "upload") {
    if (status == "begin") return begin;
    if (status == "uploading") return progress;
    if (status == "finished") return finished;
  } else if (event.method == "uploadsave") {
    if (status == "begin") return saveBegin;
    if (status == "finished") return saveFinished;
  } else if (event.method == "error" && textOrEmpty(event.raw, "data/op") == "upload") {
    return event.raw.HasObject("data/target_path") ? saveFailed : failed;
  }
  return unrelated;
}

bool isLateRefusal(const FsEvent& event) {
  return event.cmd == "fs_event" && event.method == "error" && boolOf(event.raw, "data/late");
}

std::optional<UploadItem> applyUploadEvent(const UploadItem* previous, const FsEvent& event,
                                           std::chrono::system_clock::time_point now) {
  const UploadEventKind kind = uploadEventKind(event);
  if (kind == unrelated) return std::nullopt;
  const JsonObject data = event.raw["data"];
  UploadItem item = merged(previous, data, kind);
  switch (kind) {
    case begin:
      return UploadItem{item.originPath, item.path,       item.driveLabel,
                        item.id,         item.mountPoint, UploadStatus::waiting,
                        item.direction};
    case progress:
      item.status = UploadStatus::uploading;
      item.total = integerOf(data, "total").value_or(item.total);
      item.sent = integerOf(data, "sent").value_or(item.sent);
      item.speed = numberOf(data, "speed").value_or(item.speed);
      break;
    case finished:
      if (!item.isFailed()) item.finishedAt = now;
      break;
    case failed:
      item.status = UploadStatus::failed;
      item.finishedAt.reset();
      item.recovery = UploadRecovery::none;  // The drive has it, so it is a newer one.
      item.recoveredPath.clear();
      item.errorMessage = textOrEmpty(data, "message");
      item.errorDetail = textOrEmpty(data, "protmsg");
      item.errorCause = textOrEmpty(data, "cause");
      if (item.errorMessage.isEmpty()) item.errorMessage.swap(item.errorDetail);
      break;
    case saveBegin:
      item.saving = true;
      item.failedAction.reset();
      item.failedNeedsMount = false;
      break;
    case saveFinished:
      item.saving = false;
      if (const QString target = textOrEmpty(data, "target_path"); !target.isEmpty())
        item.savedPath = target;
      break;
    case saveFailed:
      item.saving = false;
      item.savedPath.clear();
      item.failedAction = UploadAction::saveAs;
      item.failedNeedsMount = false;
      break;
    case unrelated:
      break;
  }
  return item;
}

}  // namespace ui
