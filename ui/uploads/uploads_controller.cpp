#include "ui/uploads/uploads_controller.h"

#include "common/aerror.h"
#include "ui/log/ts_log.h"
#include "ui/util/json_fields.h"

namespace ui {
namespace {

constexpr Duration kThrottle{200};

bool isOn(const UploadItem& item, const QString& mount, const QString& label) {
  return (!mount.isEmpty() && item.mountPoint == mount) ||
         (!label.isEmpty() && item.driveLabel == label);
}

}  // namespace

UploadsController::UploadsController(Needs needs) : needs_(std::move(needs)) {
  connect(&needs_.service, &FsChannel::received, this, &UploadsController::onEvent);
}

void UploadsController::reset() {
  ++generation_;
  recovered_.clear();
  live_ = {};
  places_.clear();
  ordered_.clear();
  publish();
}

void UploadsController::onEvent(const FsEvent& event) {
  using enum UploadEventKind;
  if (event.cmd == "fs_event" && event.method == "disconnected") return endMount(event.raw);
  // A new mount has no uploads yet: those shown are of one whose process has died, and whose files
  // the new one has just kept.
  if (event.cmd == "fs_event" && event.method == "connected" &&
      integerOf(event.raw, "data/ret_code") == 0) {
    return endMount(event.raw);
  }
  if (isLateRefusal(event)) {
    const QString name = uploadFileName(textOrEmpty(event.raw, "data/path"));
    if (integerOf(event.raw, "data/aerror") != AERROR::ALREADY_EXISTS) {
      emit changeFailed(name);
    } else if (textOrEmpty(event.raw, "data/op") == "delete") {
      emit deleteSparedOthersWork(name);
    } else {
      emit renameFoundNameTaken(name);
    }
    return;
  }
  if (event.cmd == "fs_event" && event.method == "stale_item") {
    const QString path = textOrEmpty(event.raw, "data/path");
    if (!path.isEmpty()) emit itemStale(uploadFileName(path));
    return;
  }
  const UploadItemPtr previous = live_.find(uploadEventKey(event));
  std::optional<UploadItem> item = applyUploadEvent(previous.get(), event, needs_.clock.now());
  if (!item) return;

  const UploadEventKind kind = uploadEventKind(event);
  if (kind == failed && !(previous && previous->isFailed())) {
    emit uploadFailed(uploadFileName(item->path));
  }
  // A kept copy gives its row to a newer file of that name, and gets it back once that is sent.
  if (previous && !previous->recoveredPath.isEmpty() && item->recoveredPath.isEmpty()) {
    recovered_.remove(item->originPath);
  }
  store(std::move(*item), kind == begin);
  kind == progress || kind == finished ? publishLater() : publishSoon();
}

void UploadsController::endMount(const JsonObject& event) {
  const QString mount = textOrEmpty(event, "data/drive");
  const QString label = textOrEmpty(event, "data/drive_label");
  std::vector<Job> unsent;
  for (const auto& [order, item] : ordered_) {
    if (isOn(*item, mount, label) && !item->finishedAt && item->recovery == UploadRecovery::none)
      unsent.push_back({item, places_.value(item->originPath).arrival});
  }
  endUnderWay(mount, label);
  // A drive whose process has died keeps its files only at its next mount.
  const bool keeps_later = textOrEmpty(event, "data/state") == "unexpected";
  if (needs_.findRecovered && !unsent.empty() && !keeps_later) spawn(findUnsent(std::move(unsent)));
}

// No event will end these uploads and saves, and a row that is being saved has no buttons. Nor does
// a drive that is gone send what has waited for its server.
void UploadsController::endUnderWay(const QString& mount, const QString& label) {
  QStringList ended;
  std::vector<UploadItem> failed;
  for (const auto& [order, item] : ordered_) {
    if (!isOn(*item, mount, label)) continue;
    if (!item->isFailed()) ended << item->originPath;
    if (item->isFailed() && (item->saving || item->errorCause == kAwaitsServer))
      failed.push_back(*item);
  }
  if (ended.isEmpty() && failed.empty()) return;
  for (const QString& key : ended) remove(key);
  if (!ended.isEmpty()) TsLog::m("ipc", "드라이브가 끊겨 진행 중이던 업로드를 목록에서 지웠다");
  for (UploadItem& item : failed) {
    if (std::exchange(item.saving, false)) item.failedAction = UploadAction::saveAs;
    if (item.errorCause == kAwaitsServer) item.errorCause.clear();
    store(std::move(item), false);
  }
  publishSoon();
}

void UploadsController::store(UploadItem item, bool begins) {
  const auto stored = std::make_shared<const UploadItem>(std::move(item));
  const QString& key = stored->originPath;
  Place& place = places_[key];
  if (begins || !place.order) place.arrival = ++sequence_;
  if (!place.order) place.order = sequence_;
  ordered_[place.order] = live_.byKey[key] = stored;
  if (!stored->isFailed()) live_.selected.remove(key);
}

void UploadsController::remove(const QString& key) {
  live_.selected.remove(key);
  live_.byKey.remove(key);
  ordered_.erase(places_.take(key).order);
}

void UploadsController::publish() {
  for (const UploadItemPtr& item : std::exchange(shown_finished_, {})) {
    if (live_.find(item->originPath) == item) remove(item->originPath);
  }
  UploadsState state = live_;
  state.lastArrival = sequence_;
  state.items.reserve(ordered_.size());
  for (const auto& [order, item] : ordered_) {
    state.items.push_back(item);
    if (item->finishedAt) shown_finished_.push_back(item);
  }
  published_at_ = needs_.clock.elapsed();
  if (!shown_finished_.empty()) publishLater();
  setState(std::move(state));
}

void UploadsController::publishLater() {
  if (!throttle_.active()) throttle_ = needs_.clock.after(kThrottle, [this] { publish(); });
}

void UploadsController::publishSoon() {
  const bool recent = published_at_ && needs_.clock.elapsed() - *published_at_ < kThrottle;
  recent || throttle_.active() ? publishLater() : publish();
}

void UploadsController::toggleSelected(const QString& key) {
  if (!live_.selected.remove(key)) {
    const UploadItemPtr item = live_.find(key);
    if (!item || !item->isFailed()) return;
    live_.selected.insert(key);
  }
  publish();
}

void UploadsController::selectAllFailed() {
  const int before = live_.selected.size();
  for (const auto& [order, item] : ordered_) {
    if (item->isFailed()) live_.selected.insert(item->originPath);
  }
  if (live_.selected.size() != before) publish();
}

void UploadsController::clearSelection() {
  if (live_.selected.isEmpty()) return;
  live_.selected.clear();
  publish();
}

}  // namespace ui
