// What the mount service's events mean for one upload.
#pragma once

#include "ui/ffi/fs_channel.h"
#include "ui/uploads/upload_item.h"

namespace ui {

enum class UploadEventKind {
  unrelated,
  begin,
  progress,
  finished,
  failed,
  saveBegin,
  saveFinished,
  saveFailed
};

UploadEventKind uploadEventKind(const FsEvent& event);
QString uploadEventKey(const FsEvent& event);
// The server has refused a delete or rename after its program was told that it had succeeded.
bool isLateRefusal(const FsEvent& event);

// The next version of the item under the event's key; `previous` is null when there is none yet.
// Nothing for an unrelated event.
std::optional<UploadItem> applyUploadEvent(const UploadItem* previous, const FsEvent& event,
                                           std::chrono::system_clock::time_point now);

}  // namespace ui
