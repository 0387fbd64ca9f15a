#include "ui/uploads/upload_popup_gate.h"

#include <algorithm>
#include <csignal>
#include <thread>

#include "platform/child_process.h"
#include "ui/log/ts_log.h"

namespace ui {

UploadPopupRows uploadPopupRows(const UploadsState& state) {
  constexpr size_t kMostRows = 5;
  UploadPopupRows shown;
  for (const auto status : {UploadStatus::uploading, UploadStatus::waiting, UploadStatus::failed}) {
    for (const UploadItemPtr& item : state.items) {
      if (item->status == status && shown.rows.size() < kMostRows) shown.rows.push_back(item);
    }
  }
  shown.hidden = static_cast<int>(state.items.size() - shown.rows.size());
  return shown;
}

std::shared_ptr<platform::ChildProcess> spawnUploadPopupProcess(const std::string& program) {
  const auto popup = platform::ChildProcess::Start(program, {"--upload-popup"});
  if (!popup) {
    TsLog::w("app", "업로드 진행 팝업을 띄우지 못했다");
    return nullptr;
  }
  TsLog::m("app", "업로드 진행 팝업을 띄웠다 pid=" + QString::number(popup->pid()));
  std::thread([popup] { popup->Reap(); }).detach();
  return popup;
}

UploadPopupGate::UploadPopupGate(Needs needs) : needs_(std::move(needs)) {
  needs_.showUploadProgress.watch(this, [this] {
    if (wanted() == false) kill();
  });
  needs_.uploads.follow(this, &UploadPopupGate::onUploads);
}

UploadPopupGate::~UploadPopupGate() { kill(); }

void UploadPopupGate::onServiceRestarted() {
  TsLog::m("app", "서비스가 다시 시작됐다 — 업로드 진행 팝업을 끝낸다");
  kill();
  shown_this_run_ = reload_asked_ = false;
}

void UploadPopupGate::onUploads() {
  const auto state = needs_.uploads.snapshot();
  if (!wanted().has_value() && !needs_.showUploadProgress.state().loading &&
      !std::exchange(reload_asked_, true)) {
    needs_.reloadSettings();
  }
  // No event tells the pop-up of a failed upload that was cancelled here, or of a lost drive.
  if (state->items.empty()) kill();

  if (state->activeCount() == 0) {
    shown_this_run_ = reload_asked_ = false;
  } else if (wanted() == true && !std::exchange(shown_this_run_, true)) {
    spawn(spawnPopup());
  }
}

Task<> UploadPopupGate::spawnPopup() {
  kill();
  const QPointer alive(this);
  const int kills = kills_;
  bool allowed = false;
  try {
    allowed = co_await needs_.allowedHere();
  } catch (...) {
    TsLog::w("app", "업로드 진행 팝업 — 이 기계를 묻지 못했다", std::current_exception());
  }
  if (!allowed) {
    TsLog::m("app",
             "업로드 진행 팝업을 띄우지 않는다 — 맥 FSKit(또는 백엔드 모름)에서는 새 프로세스의 "
             "자기 등록이 확장을 내린다 (tessara3#1261)");
  } else if (alive && kills == kills_) {
    popup_ = needs_.spawn();
  }
}

void UploadPopupGate::kill() {
  ++kills_;
  if (const auto popup = std::exchange(popup_, nullptr)) popup->Signal(SIGTERM);
}

}  // namespace ui
