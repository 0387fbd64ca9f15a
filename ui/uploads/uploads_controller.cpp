#include "ui/uploads/uploads_controller.h"

#include "ui/log/ts_log.h"
#include "ui/util/json_fields.h"

namespace ui {
namespace {

constexpr Duration kThrottle{200};

}  // namespace

UploadsController::UploadsController(Needs needs) : needs_(std::move(needs)) {
  connect(&needs_.service, &FsChannel::received, this, &UploadsController::OnEvent);
}

void UploadsController::reset() {
  ++generation_;
  live_ = {};
  places_.clear();
  ordered_.clear();
  Publish();
}

void UploadsController::OnEvent(const FsEvent& event) {
  using enum UploadEventKind;
  if (event.cmd == "fs_event" && event.method == "disconnected") return OnDisconnected(event);
  if (isLateRefusal(event)) {
    emit changeFailed(uploadFileName(textOrEmpty(event.raw, "data/path")));
    return;
  }
  if (event.cmd == "fs_event" && event.method == "stale_item") {
    const QString path = textOrEmpty(event.raw, "data/path");
    if (!path.isEmpty()) emit itemStale(uploadFileName(path));
    return;
  }
  const UploadItemPtr previous = live_.find(uploadEventKey(event));
  std::optional<UploadItem> item = applyUploadEvent(previous.get(), event, needs_.clock.Now());
  if (!item) return;

  const UploadEventKind kind = uploadEventKind(event);
  if (kind == failed && !(previous && previous->isFailed())) {
    emit uploadFailed(uploadFileName(item->path));
  }
  Store(std::move(*item), kind == begin);
  kind == progress || kind == finished ? PublishLater() : PublishSoon();
}

void UploadsController::OnDisconnected(const FsEvent& event) {
  const QString mount = textOrEmpty(event.raw, "data/drive");
  const QString label = textOrEmpty(event.raw, "data/drive_label");
  QStringList ended;
  std::vector<UploadItem> unsaved;
  std::vector<Job> failed;
  for (const auto& [order, item] : ordered_) {
    const bool on_drive = (!mount.isEmpty() && item->mountPoint == mount) ||
                          (!label.isEmpty() && item->driveLabel == label);
    if (on_drive && !item->isFailed()) ended << item->originPath;
    if (on_drive && item->isFailed() && item->saving) unsaved.push_back(*item);
    if (on_drive && item->isFailed() && item->recovery == UploadRecovery::none)
      failed.push_back({item, places_.value(item->originPath).arrival});
  }
  if (ended.isEmpty() && unsaved.empty() && failed.empty()) return;
  for (const QString& key : ended) Remove(key);
  if (!ended.isEmpty()) TsLog::m("ipc", "드라이브가 끊겨 진행 중이던 업로드를 목록에서 지웠다");
  // No event will end these saves, and a row that is being saved has no buttons.
  for (UploadItem& item : unsaved) {
    item.saving = false;
    item.failedAction = UploadAction::saveAs;
    Store(std::move(item), false);
  }
  PublishSoon();
  // A drive whose process has died keeps its files only at its next mount.
  const bool keeps_later = textOrEmpty(event.raw, "data/state") == "unexpected";
  if (needs_.find_recovered && !failed.empty() && !keeps_later)
    Spawn(MarkRecovered(std::move(failed)));
}

void UploadsController::Store(UploadItem item, bool begins) {
  const auto stored = std::make_shared<const UploadItem>(std::move(item));
  const QString& key = stored->originPath;
  Place& place = places_[key];
  if (begins || !place.order) place.arrival = ++sequence_;
  if (!place.order) place.order = sequence_;
  ordered_[place.order] = live_.byKey[key] = stored;
  if (!stored->isFailed()) live_.selected.remove(key);
}

void UploadsController::Remove(const QString& key) {
  live_.selected.remove(key);
  live_.byKey.remove(key);
  ordered_.erase(places_.take(key).order);
}

void UploadsController::Publish() {
  for (const UploadItemPtr& item : std::exchange(shown_finished_, {})) {
    if (live_.find(item->originPath) == item) Remove(item->originPath);
  }
  UploadsState state = live_;
  state.lastArrival = sequence_;
  state.items.reserve(ordered_.size());
  for (const auto& [order, item] : ordered_) {
    state.items.push_back(item);
    if (item->finishedAt) shown_finished_.push_back(item);
  }
  published_at_ = needs_.clock.Elapsed();
  if (!shown_finished_.empty()) PublishLater();
  SetState(std::move(state));
}

void UploadsController::PublishLater() {
  if (!throttle_.active()) throttle_ = needs_.clock.After(kThrottle, [this] { Publish(); });
}

void UploadsController::PublishSoon() {
  const bool recent = published_at_ && needs_.clock.Elapsed() - *published_at_ < kThrottle;
  recent || throttle_.active() ? PublishLater() : Publish();
}

void UploadsController::toggleSelected(const QString& key) {
  if (!live_.selected.remove(key)) {
    const UploadItemPtr item = live_.find(key);
    if (!item || !item->isFailed()) return;
    live_.selected.insert(key);
  }
  Publish();
}

void UploadsController::selectAllFailed() {
  const int before = live_.selected.size();
  for (const auto& [order, item] : ordered_) {
    if (item->isFailed()) live_.selected.insert(item->originPath);
  }
  if (live_.selected.size() != before) Publish();
}

void UploadsController::clearSelection() {
  if (live_.selected.isEmpty()) return;
  live_.selected.clear();
  Publish();
}

}  // namespace ui
