#include "ui/app/primary_instance.h"

#include <QCoreApplication>
#include <QQuickWindow>
#include <QSystemTrayIcon>

#include "ui/app/app_shutdown.h"
#include "ui/app/command_line.h"
#include "ui/app/process_exit.h"
#include "ui/app/run_ts_app.h"
#include "ui/desktop/system_appearance.h"
#include "ui/helper/helper_channel.h"
#include "ui/instance/instance_channel.h"
#include "ui/ipc/channels.h"
#include "ui/log/ts_log.h"
#include "ui/platform/launch_at_startup.h"
#include "ui/root/app_root.h"
#include "ui/screens/shell/main_window.h"
#include "ui/window/secure_input.h"
#include "ui/window/tray_start.h"
#include "ui/window/window_control.h"

namespace ui {
namespace {

// Never destroyed: the process ends from within the event loop.
class PrimaryInstance {
 public:
  PrimaryInstance(AppHost& host, const TsLaunchIntent& intent, InstanceChannel& instance)
      : instance_(instance),
        secure_input_([&host](bool wanted) { host.setSecureInputWanted(wanted); }) {
    root_.emplace(Surroundings{clock_, desktop_, system_is_dark_, loadFlavorWithServerOverride()});
    root_->backend.gate.start();
    if (const auto path = intent.fileLockPath()) root_->backend.links.request_file_lock_list(*path);
    SetUpWindow(intent.mode == TsLaunchMode::tray);
    instance.listen([this](const InstanceOp& op) { OnInstanceOp(op); });
    installHelperTranslations();
    root_->backend.tray.attach([this] { Quit("헬퍼 quit"); });
    secure_input_.install();
  }

  // The desktop may ask again and again; any other second wish ends the process at once.
  void Quit(const QString& reason) {
    if (reason == ExitWatch::kExitRequest && std::exchange(exit_requested_, true)) return;
    // From the loop, since the caller may be among what the shutdown destroys.
    PostToLoop([this, reason] { Spawn(ShutDownAndExit(reason)); });
  }

 private:
  void SetUpWindow(bool start_hidden) {
    window_ = root_->MakeWindow();
    WindowControl& control = root_->backend.window;
    control.setupTsWindow(
        window_->window(), root_->outside.flavor.displayName, start_hidden, [this] {
          return root_->backend.tray.isActive() && QSystemTrayIcon::isSystemTrayAvailable();
        });
    if (start_hidden) root_->backend.tray_start.watchTrayStart(root_->backend.links.sign_in);

    const auto sync_brightness = [this, &control] {
      control.syncWindowBrightness(root_->appearance.theme_mode.state(), system_is_dark_.state());
    };
    root_->appearance.theme_mode.Follow(&control, sync_brightness);
    system_is_dark_.Watch(&control, sync_brightness);
    QObject::connect(&control, &WindowControl::exitRequested,
                     [this] { Quit(ExitWatch::kExitRequest); });
    QObject::connect(&window_->window(), &QQuickWindow::frameSwapped, &secure_input_,
                     &SecureInputGuard::update);
  }

  void OnInstanceOp(const InstanceOp& op) {
    if (op.kind == InstanceOp::Kind::quit) return Quit("--quit 요청");
    const bool lock_list = op.kind == InstanceOp::Kind::fileLockList;
    TsLog::m("app",
             QString(lock_list ? "잠긴 파일 목록" : "show") + " 요청 — 창을 앞으로 가져온다");
    root_->backend.tray_start.show();
    if (lock_list) root_->backend.links.request_file_lock_list(QString::fromStdString(op.path));
  }

  std::vector<AppShutdown::Step> ShutdownSteps() {
    return {[this] {
              root_->backend.window.hide();
              root_->backend.tray.close();
              return Ready();
            },
            [this] { return root_->backend.links.cancel_transfers(); },
            [this] { return root_->backend.links.close_browse_sessions(); },
            [this] { return root_->backend.channels.agent().shutdown(); },
            [this] { return root_->backend.channels.fs().shutdown(); },
            [this] {
              window_.reset();
              root_.reset();
              return Ready();
            }};
  }

  Task<> ShutDownAndExit(QString reason) {
    instance_.close();  // A start from now on gets a window of its own.
    co_await shutdown_.run(reason);
    exitProcess();
  }

  InstanceChannel& instance_;
  SystemClock clock_;
  const Desktop desktop_ = SystemDesktop();
  const SystemAppearance system_is_dark_;
  std::optional<AppRoot> root_;
  std::unique_ptr<MainWindow> window_;
  SecureInputGuard secure_input_;
  AppShutdown shutdown_{clock_, ShutdownSteps()};
  const ExitWatch exit_watch_{[this](const QString& reason) { Quit(reason); }};
  bool exit_requested_ = false;
};

}  // namespace

void runPrimaryInstance(AppHost& host, const TsLaunchIntent& intent, InstanceChannel& instance) {
  LaunchAtStartup().applyLaunchAtStartupDefaultOnce();
  PrimaryInstance primary(host, intent, instance);
  while (true) {
    QCoreApplication::exec();
    primary.Quit(ExitWatch::kExitRequest);  // The shutdown needs the loop again.
  }
}

}  // namespace ui
