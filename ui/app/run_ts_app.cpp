#include "ui/app/run_ts_app.h"

#include <cstdio>

#include "ui/app/app_logging.h"
#include "ui/app/command_line.h"
#include "ui/app/primary_instance.h"
#include "ui/app/process_exit.h"
#include "ui/app/upload_popup_app.h"
#include "ui/instance/instance_channel.h"
#include "ui/log/log_path.h"
#include "ui/log/ts_log.h"

namespace ui {
namespace {

using enum TsLaunchMode;

void logIntent(const TsLaunchIntent& intent) {
  if (intent.arguments.isEmpty()) return;
  TsLog::m("app",
           QString("실행 인자 %1개 → %2").arg(intent.arguments.size()).arg(nameOf(intent.mode)));
  TsLog::v("app", "실행 인자 원문 [" + intent.arguments.join(", ") + "]");
  if (intent.mode != unknown) return;
  const QString& argument = intent.arguments[0];
  TsLog::w("app", (isKnownTsArg(argument) ? "인자 " + argument + " 는 아직 구현하지 않았다"
                                          : "모르는 인자 " + argument) +
                      " — 정상 실행으로 진행한다");
}

[[noreturn]] void exitWithoutWindow(const QString& message) {
  TsLog::m("app", message);
  exitProcess();
}

[[noreturn]] void forwardToPrimary(const InstanceChannel& instance, const TsLaunchIntent& intent) {
  if (intent.mode == tray) exitWithoutWindow("--tray: 이미 실행 중이다 — 창을 띄우지 않고 끝낸다");
  if (intent.mode == quitRunning) {
    instance.sendToPrimary(InstanceQuit());
    exitWithoutWindow("--quit: 실행 중인 인스턴스에 종료를 요청했다");
  }
  if (const std::optional<QString> path = intent.fileLockPath()) {
    instance.sendToPrimary(InstanceFileLockList(path->toStdString()));
    exitWithoutWindow("--filelocklist: 실행 중인 인스턴스에 잠긴 파일 목록을 요청했다");
  }
  instance.sendToPrimary(InstanceShow());
  exitWithoutWindow("이미 실행 중이다 — 기존 창을 띄우고 끝낸다");
}

[[noreturn]] void runAsUploadPopup(AppHost& host) {
  holdShutdownSignals();
  attachLogFile(uploadPopupLogFile(tsLogFile()));
  host.launch();
  runUploadPopupApp();
}

[[noreturn]] void run(AppHost& host, const TsLaunchIntent& intent) {
  if (intent.mode == checkService) {
    exitWithoutWindow("--checkservice: macOS 는 no-op (현행도 Windows 전용)");
  }
  if (intent.mode == registerNoop) {
    exitWithoutWindow("--register: tsagent get_device_id 가 대신한다 — 아무것도 하지 않고 끝낸다");
  }
  if (intent.mode == uploadPopup) runAsUploadPopup(host);

  InstanceChannel instance;
  const SingleInstanceResult role = instance.acquire();
  if (role == SingleInstanceResult::denied) {
    TsLog::w("app", instance.status());
    std::fprintf(stderr, "%s\n", qUtf8Printable(instance.status()));  // There is no log file.
    exitProcess();
  }
  if (role == SingleInstanceResult::secondary) forwardToPrimary(instance, intent);
  if (intent.mode == quitRunning) exitWithoutWindow("--quit: 실행 중인 인스턴스가 없다");

  holdShutdownSignals();
  attachLogFile(tsLogFile());
  TsLog::m("app", instance.status());
  host.launch();
  runPrimaryInstance(host, intent, instance);
}

}  // namespace

void runTsApp(AppHost& host, const QStringList& arguments) {
  installLogging();
  installCrashHandlers();
  const TsLaunchIntent intent = parseTsArgs(arguments);
  logIntent(intent);
  try {
    run(host, intent);
  } catch (const std::exception& error) {
    reportUnhandledError(std::current_exception());
    std::fprintf(stderr, "Tessara could not start: %s\n", error.what());
    exitProcess(EXIT_FAILURE);
  }
}

}  // namespace ui
