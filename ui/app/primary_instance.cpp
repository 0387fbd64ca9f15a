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
    if (const auto path = intent.fileLockPath()) root_->backend.links.requestFileLockList(*path);
    setUpWindow(intent.mode == TsLaunchMode::tray);
    instance.listen([this](const InstanceOp& op) { onInstanceOp(op); });
    installHelperTranslations();
    root_->backend.tray.attach([this] { quit("헬퍼 quit"); });
    secure_input_.install();
  }

  // The desktop may ask again and again; any other second wish ends the process at once.
  void quit(const QString& reason) {
    if (reason == ExitWatch::kExitRequest && std::exchange(exit_requested_, true)) return;
    // From the loop, since the caller may be among what the shutdown destroys.
    postToLoop([this, reason] { spawn(shutDownAndExit(reason)); });
  }

 private:
  void setUpWindow(bool start_hidden) {
    window_ = root_->makeWindow();
    WindowControl& control = root_->backend.window;
    control.setupTsWindow(
        window_->window(), root_->outside.flavor.displayName, start_hidden, [this] {
          return root_->backend.tray.isActive() && QSystemTrayIcon::isSystemTrayAvailable();
        });
    if (start_hidden) root_->backend.trayStart.watchTrayStart(root_->backend.links.signIn);

    const auto sync_brightness = [this, &control] {
      control.syncWindowBrightness(root_->appearance.themeMode.state(), system_is_dark_.state());
    };
    root_->appearance.themeMode.follow(&control, sync_brightness);
    system_is_dark_.watch(&control, sync_brightness);
    QObject::connect(&control, &WindowControl::exitRequested,
                     [this] { quit(ExitWatch::kExitRequest); });
    QObject::connect(&window_->window(), &QQuickWindow::frameSwapped, &secure_input_,
                     &SecureInputGuard::update);
  }

  void onInstanceOp(const InstanceOp& op) {
    if (op.kind == InstanceOp::Kind::quit) return quit("--quit 요청");
    const bool lock_list = op.kind == InstanceOp::Kind::fileLockList;
    TsLog::m("app",
             QString(lock_list ? "잠긴 파일 목록" : "show") + " 요청 — 창을 앞으로 가져온다");
    root_->backend.trayStart.show();
    if (lock_list) root_->backend.links.requestFileLockList(QString::fromStdString(op.path));
  }

  std::vector<AppShutdown::Step> shutdownSteps() {
    return {[this] {
              root_->backend.window.hide();
              root_->backend.tray.close();
              return readyTask();
            },
            [this] { return root_->backend.links.cancelTransfers(); },
            [this] { return root_->backend.links.closeBrowseSessions(); },
            [this] { return root_->backend.channels.agent().shutdown(); },
            [this] { return root_->backend.channels.fs().shutdown(); },
            [this] {
              window_.reset();
              root_.reset();
              return readyTask();
            }};
  }

  Task<> shutDownAndExit(QString reason) {
    instance_.close();  // A start from now on gets a window of its own.
    co_await shutdown_.run(reason);
    exitProcess();
  }

  InstanceChannel& instance_;
  SystemClock clock_;
  const Desktop desktop_ = systemDesktop();
  const SystemAppearance system_is_dark_;
  std::optional<AppRoot> root_;
  std::unique_ptr<MainWindow> window_;
  SecureInputGuard secure_input_;
  AppShutdown shutdown_{clock_, shutdownSteps()};
  const ExitWatch exit_watch_{[this](const QString& reason) { quit(reason); }};
  bool exit_requested_ = false;
};

}  // namespace

void runPrimaryInstance(AppHost& host, const TsLaunchIntent& intent, InstanceChannel& instance) {
  LaunchAtStartup().applyLaunchAtStartupDefaultOnce();
  PrimaryInstance primary(host, intent, instance);
  while (true) {
    QCoreApplication::exec();
    primary.quit(ExitWatch::kExitRequest);  // The shutdown needs the loop again.
  }
}

}  // namespace ui
