#include "ui/helper/helper_channel.h"

#include <unistd.h>

#include "common/json_of.h"
#include "ui/ffi/agent_channel.h"
#include "ui/ipc/boot_message.h"
#include "ui/log/ts_log.h"

namespace ui {
namespace {

using namespace std::chrono_literals;

constexpr auto kTimeBetweenLooks = 20s;
constexpr auto kQuitUiLimit = 1s;
constexpr auto kFailureBeforeTheLimit = 900ms;

}  // namespace

UserStatus userStatusOf(SignInKind kind) {
  switch (kind) {
    case SignInKind::Success:
      return UserStatus::signedIn;
    case SignInKind::AnotherUserLoggedIn:
    case SignInKind::TfaExpired:
    case SignInKind::AwaitingSocial:
    case SignInKind::AwaitingTfa:
    case SignInKind::Submitting:
    case SignInKind::Resuming:
      return UserStatus::signingIn;
    default:
      return UserStatus::signedOut;
  }
}

HelperChannel::HelperChannel(Needs needs)
    : needs_(std::move(needs)),
      server_(
          helperUiSocketName(), [this] { return answerHelper(); },
          [this] { return fileBrowserTitles(); }),
      client_(helperTraySocketName()),
      launcher_(needs_.clock, [this] {
        if (isActive()) needs_.startHelper();
      }) {
  connect(&server_, &HelperServer::op, this, &HelperChannel::onOp);
  connect(&server_, &HelperServer::fbOpen, this, &HelperChannel::onFbOpen);
  connect(&client_, &HelperClient::dead, this, &HelperChannel::onHelperDead);
  needs_.gate.watch(this, [this] { handleBootstrap(); });
  needs_.locale.watch(this, [this] { syncLanguage(); });
  needs_.links.signIn.watch(this, [this] { handleDrives(); });
  needs_.links.drives.watch(this, [this] { handleDrives(); });
}

void HelperChannel::attach(std::function<void()> quit) {
  if (std::exchange(attached_, true)) return;
  quit_ = std::move(quit);
  server_.start();
  if (!isActive()) {
    return TsLog::w("helper", "헬퍼 서버가 열리지 않았다 — 헬퍼 연동을 세우지 않는다");
  }
  resync_pending_ = true;
  // Before any helper is started, so that only one that runs already has to be told.
  writeHelperLanguage(needs_.locale.state());
  spawn(launcher_.spawn([this] { return probeAtAttach(); }));
  next_look_ = needs_.clock.every(kTimeBetweenLooks, [this] { spawn(lookAfterHelper()); });
  try {
    handleBootstrap();
    handleDrives();
  } catch (...) {
    TsLog::e("helper", "개시 동기화 실패", std::current_exception());
  }
}

void HelperChannel::close() { server_.close(); }

Task<bool> HelperChannel::probeAtAttach() {
  const QPointer alive(this);
  const bool answers = co_await client_.probe();
  if (alive && answers) {
    resync_pending_ = false;
    send("change_language_helper", {});
  }
  co_return answers;
}

void HelperChannel::send(const QString& op, const QString& message) {
  if (isActive()) spawn(client_.send(op, message));
}

const AppLocalizations& HelperChannel::texts() {
  if (!texts_) texts_ = helperL10n(needs_.locale.state());
  return *texts_;
}

void HelperChannel::showInfoToast(const QString& text) { send("show_message_info_tray", text); }

void HelperChannel::showCriticalToast(const QString& text) {
  send("show_message_critical_tray", text);
}

void HelperChannel::sendTooltip(const QString& text) {
  if (std::exchange(last_tooltip_, text) != text) send("set_tooltip_tray", text);
}

void HelperChannel::syncLanguage() {
  texts_.reset();
  if (!isActive()) return;
  writeHelperLanguage(needs_.locale.state());
  send("change_language_helper", {});
}

void HelperChannel::handleBootstrap() {
  if (!isActive()) return;
  const BootstrapState& state = needs_.gate.state();
  TsLog::d("helper", QString("_onBootstrap stage=%1 agentStatus=%2 ready=%3")
                         .arg(nameOf(state.stage),
                              state.agentStatus ? QString::number(*state.agentStatus) : "null",
                              state.ready() ? "true" : "false"));
  if (std::exchange(last_agent_status_, state.agentStatus) != state.agentStatus) {
    const QString doing = bootStatusText(state.agentStatus, texts());
    if (!doing.isEmpty()) sendTooltip(needs_.displayName + " - " + doing);
  }
  if (state.ready() || state.failure) sendTooltip("Tessara");
}

void HelperChannel::handleDrives() {
  const auto& drives = needs_.links.drives.state();
  if (!signedIn()) {
    connected_drives_ = 0;
  } else if (drives) {
    const int count = static_cast<int>(std::ranges::count_if(*drives, &TrayDrive::connected));
    if (std::exchange(connected_drives_, count) > 0 && count == 0) send("ts_set_tray", "connected");
  }
}

HelperStatus HelperChannel::answerHelper() {
  if (std::exchange(resync_pending_, false) && last_tooltip_) {
    send("set_tooltip_tray", *last_tooltip_);
  }
  return {needs_.gate.state().ready(), userStatusOf(needs_.links.signIn.state())};
}

QStringList HelperChannel::fileBrowserTitles() {
  guid_of_title_.clear();
  const auto drives = needs_.links.drives.snapshot();
  if (!isActive() || !signedIn() || !*drives) return {};
  QStringList titles;
  for (const QString& guid : needs_.links.recentDrives()) {
    const auto drive = std::ranges::find_if(
        **drives, [&](const TrayDrive& known) { return known.guid.toLower() == guid.toLower(); });
    if (drive == (*drives)->end() || guid_of_title_.contains(drive->name)) continue;
    titles << drive->name;
    guid_of_title_[drive->name] = guid;
  }
  return titles;
}

Task<> HelperChannel::lookAfterHelper() {
  const QPointer alive(this);
  const bool answers = co_await client_.probe();
  if (!alive) co_return;
  helper_was_there_ |= answers;
  if (helper_was_there_ && !answers && launcher_.mayRelaunch()) onHelperDead();
}

void HelperChannel::onHelperDead() {
  if (!isActive()) return;
  TsLog::w("helper", "헬퍼가 연속으로 응답하지 않는다 — 재실행을 시도한다");
  resync_pending_ = true;
  spawn(launcher_.relaunch([this] { return client_.probe(); }));
}

void HelperChannel::onOp(const QString& op) {
  if (op == "logout") return spawn(logout());
  if (op == "quit") return spawn(quit());
  if (op == "checkupdate") {
    needs_.showAboutPage();
    needs_.links.checkVersionAgain();
  }
  needs_.bringToFront();
}

void HelperChannel::onFbOpen(const QString& title) {
  if (guid_of_title_.contains(title)) {
    needs_.links.openInBrowser(guid_of_title_.value(title));
  } else {
    TsLog::w("helper", "fb_open 을 이을 드라이브가 없다");
  }
  needs_.bringToFront();
}

Task<> HelperChannel::logout() {
  if (!signedIn()) {
    TsLog::d("helper", "logout 무시 — 로그인 상태가 아니다");
    co_return;
  }
  try {
    co_await needs_.links.logout();
  } catch (...) {
    TsLog::w("helper", "트레이 로그아웃 실패", std::current_exception());
  }
}

Task<> HelperChannel::quit() {
  const std::function<void()> quit = quit_;
  if (signedIn()) co_await sendQuitUi();
  // It closes this channel, whose server may still be on the stack.
  if (quit) postToLoop(quit);
}

Task<> HelperChannel::sendQuitUi() {
  const Stopwatch watch;
  try {
    const QString token = needs_.links.readToken().value_or(QString());
    if (token.isEmpty()) {
      TsLog::m("helper", "quit_ui 생략 — 계정 토큰이 없다");
      co_return;
    }
    const JsonObject request = JsonOf({{"cmd", "quit_ui"},
                                       {"owner", token.toStdString()},
                                       {"data", JsonOf({{"process_id", getpid()}})}});
    co_await needs_.agent.send(request, kQuitUiLimit);
    TsLog::m("helper", "quit_ui 를 보냈다 — 트레이 종료");
  } catch (...) {
    TsLog::w("helper",
             watch.elapsed() < kFailureBeforeTheLimit
                 ? "quit_ui 를 보내지 못했다 — 그래도 종료한다"
                 : "quit_ui 응답을 1초 안에 받지 못했다(마운트 해제가 길면 정상) — 그래도 종료한다",
             std::current_exception());
  }
}

}  // namespace ui
