#include "ui/app/upload_popup_app.h"

#include <sys/socket.h>

#include <QCoreApplication>
#include <QSocketNotifier>

#include "platform/process.h"
#include "platform/user_socket.h"
#include "ui/app/process_exit.h"
#include "ui/desktop/system_appearance.h"
#include "ui/instance/instance_channel.h"
#include "ui/l10n/localization_scope.h"
#include "ui/log/ts_log.h"
#include "ui/prefs/locale_controller.h"
#include "ui/screens/uploads/upload_popup.h"
#include "ui/state/worker.h"
#include "ui/theme/theme.h"
#include "ui/uploads/uploads_controller.h"

namespace ui {
namespace {

using namespace std::chrono_literals;

const QString kLogPrefix = "업로드 진행 팝업: ";

// Never destroyed: the process ends from within the event loop.
class UploadPopupApp : public QObject {
 public:
  UploadPopupApp() {
    // First, so that the events which come while the window is being made are not missed.
    spawn(openChannel());
    l10n_.setLocale(readSavedLocale());
    popup_.emplace(uploads_, theme_, l10n_);
    connect(&*popup_, &UploadPopup::ended, this, [this] { spawn(close("")); });
    connect(&*popup_, &UploadPopup::openMainRequested, this,
            [] { spawn(runOnWorker([] { InstanceChannel().sendToPrimary(InstanceShow()); })); });
    watchMainInstance();
    idle_check_ = clock_.after(30s, [this] {
      if (uploads_.state().items.empty()) spawn(close("보여 줄 것이 없어 닫는다"));
    });
  }

  Task<> close(QString reason) {
    if (std::exchange(closing_, true)) co_return;
    if (!reason.isEmpty()) TsLog::m("app", kLogPrefix + reason);
    try {
      co_await withTimeout(clock_, 3s, service_->shutdown());
    } catch (...) {
      TsLog::w("app", kLogPrefix + "채널 B 정리 실패", std::current_exception());
    }
    exitProcess();
  }

 private:
  Task<> openChannel() {
    try {
      co_await withTimeout(clock_, 15s, service_->init());
      TsLog::m("app", kLogPrefix + "채널 B 연결");
    } catch (...) {
      TsLog::w("app", kLogPrefix + "채널 B 를 열지 못했다", std::current_exception());
    }
  }

  // The main instance says nothing unasked, so whatever comes is its end.
  void watchMainInstance() {
    main_instance_ = platform::ConnectToOwnUser(instanceSocketName(), 3s);
    if (!main_instance_) return TsLog::w("app", kLogPrefix + "본 창 감시를 붙이지 못했다");
    auto* const watch = new QSocketNotifier(main_instance_.get(), QSocketNotifier::Read, this);
    connect(watch, &QSocketNotifier::activated, this, [this, watch] {
      watch->setEnabled(false);
      char byte;
      const bool broken = recv(main_instance_.get(), &byte, 1, MSG_DONTWAIT) < 0;
      if (broken) TsLog::w("app", kLogPrefix + "감시 소켓 오류 — 끝낸다");
      spawn(close(broken ? "" : "본 창이 사라졌다 — 끝낸다"));
    });
  }

  SystemClock clock_;
  const std::shared_ptr<FsChannel> service_ = newFfiFsChannel();
  UploadsController uploads_{{.clock = clock_, .service = *service_}};
  LocalizationScope l10n_;
  const ThemeModeController theme_mode_;
  const SystemAppearance system_is_dark_;
  Theme theme_{Flavor().brand, theme_mode_, system_is_dark_};
  std::optional<UploadPopup> popup_;
  platform::UniqueFd main_instance_;
  Timer idle_check_;
  const ExitWatch exit_watch_{
      [this](const QString& reason) { spawn(close(reason + " — 끝낸다")); }};
  bool closing_ = false;
};

}  // namespace

void runUploadPopupApp() {
  TsLog::m("app",
           "업로드 진행 팝업 시작 pid=" + QString::number(QCoreApplication::applicationPid()) +
               " exe=" + QString::fromStdString(platform::ExecutablePath()));
  UploadPopupApp app;
  while (true) {
    QCoreApplication::exec();
    spawn(app.close(ExitWatch::kExitRequest));  // Closing needs the loop again.
  }
}

}  // namespace ui
