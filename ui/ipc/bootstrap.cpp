#include "ui/ipc/bootstrap.h"

#include "common/json_of.h"
#include "ui/ffi/library_loader.h"
#include "ui/ipc/channels.h"
#include "ui/log/ts_log.h"
#include "ui/state/worker.h"

namespace ui {
namespace {

using namespace std::chrono_literals;
using enum BootstrapStage;
using enum BootstrapFailure;

constexpr auto kConnectBudget = 60s;
constexpr auto kConnectAttemptLimit = 90s;
constexpr Duration kFirstConnectWait = 1s;
constexpr Duration kLongestConnectWait = 5s;
constexpr auto kReadyBudget = 120s;
constexpr auto kPollLimit = 1s;
constexpr auto kPollPause = 500ms;
constexpr auto kFsInitLimit = 10s;
constexpr int kAgentReady = 6;

}  // namespace

// One passage through the gate. Each step says whether the next one is to follow.
class Bootstrap::Run {
 public:
  static Task<> through(Bootstrap* gate) {
    Run run(*gate);
    bool passed = co_await run.loadLibraries();
    if (passed) passed = co_await run.connectAgent();
    if (passed) passed = co_await run.awaitAgentReady();
    if (passed) passed = co_await run.startService();
    if (!passed) co_return;
    TsLog::m("ipc", "게이트 통과 — 채널 A·B 준비 완료");
    run.enter(ready);
  }

 private:
  explicit Run(Bootstrap& gate) : gate_(gate), current_(gate.current_run_.get()) {}

  // False when the run has been given up, perhaps by an observer of this very state.
  bool enter(BootstrapStage stage, std::optional<BootstrapFailure> failure = std::nullopt,
             std::optional<int> status = std::nullopt) {
    if (current_) gate_.setState({stage, failure, status});
    return current_ && !failure;
  }

  Task<bool> loadLibraries() {
    TsLog::d("ipc", "게이트 ① dylib 확인");
    if (!enter(loadingLibrary)) co_return false;
    try {
      co_await runOnWorker(gate_.probe_);
    } catch (...) {
      TsLog::e("ipc", "게이트 실패 — 라이브러리를 찾지 못했다", std::current_exception());
      co_return enter(loadingLibrary, libraryNotFound);
    }
    co_return true;
  }

  Task<bool> connectAgent() {
    TsLog::d("ipc", "게이트 ② 채널 A 연결");
    if (!enter(connectingAgent)) co_return false;
    Clock& clock = gate_.clock_;
    const Duration start = clock.elapsed();
    Duration wait = kFirstConnectWait;
    for (int attempt = 1; current_; ++attempt) {
      bool connected = false;
      try {
        co_await withTimeout(clock, kConnectAttemptLimit, gate_.channels_.agent().connect());
        connected = true;
      } catch (const TimeoutException&) {
        // Another attempt would only queue behind this one.
        TsLog::e("ipc",
                 "채널 A connect 가 90초 안에 돌아오지 않았다 — 앞선 네이티브 호출이 막혀 있다. "
                 "앱을 다시 시작해야 한다");
        co_return enter(connectingAgent, agentConnectStuck);
      } catch (...) {  // The channel has logged it.
      }
      if (!current_) break;
      const Duration elapsed = clock.elapsed() - start;
      if (connected) {
        if (attempt > 1) {
          TsLog::m("ipc", QString("connect 재시도 성공 — %1번째 시도 (%2초 경과)")
                              .arg(attempt)
                              .arg(elapsed / 1s));
        }
        co_return true;
      }
      if (elapsed + wait >= kConnectBudget) {
        TsLog::m("ipc", QString("connect 포기 — %1회 시도 (%2초, 상한 %3초)")
                            .arg(attempt)
                            .arg(elapsed / 1s)
                            .arg(kConnectBudget.count()));
        co_return enter(connectingAgent, agentUnreachable);
      }
      co_await clock.delay(wait);
      wait = std::min(2 * wait, kLongestConnectWait);
    }
    co_return false;
  }

  Task<std::optional<int>> pollAgentStatus() {
    const JsonObject request = JsonOf({{"cmd", "get_agent_status"}});
    std::optional<int> status;
    try {
      const IpcEnvelope reply = co_await gate_.channels_.agent().send(request, kPollLimit);
      status = reply.code;
    } catch (...) {  // The channel has logged it.
    }
    co_return status;
  }

  Task<bool> awaitAgentReady() {
    TsLog::d("ipc", "게이트 ③ AGENT_READY 대기");
    if (!enter(waitingAgentReady)) co_return false;
    Clock& clock = gate_.clock_;
    const Duration start = clock.elapsed();
    std::optional<int> last;
    while (clock.elapsed() - start < kReadyBudget) {
      const std::optional<int> status = co_await pollAgentStatus();
      if (status == kAgentReady) co_return true;
      if (status) last = status;
      if (!enter(waitingAgentReady, std::nullopt, last)) co_return false;
      co_await clock.delay(kPollPause);
      if (!current_) co_return false;
    }
    TsLog::w("ipc", "게이트 실패 — AGENT_READY 상한 초과 (마지막 status=" +
                        (last ? QString::number(*last) : "null") + ")");
    co_return enter(waitingAgentReady, agentNotReady, last);
  }

  Task<bool> startService() {
    TsLog::d("ipc", "게이트 ④ 채널 B 초기화");
    if (!enter(initFs)) co_return false;
    try {
      co_await withTimeout(gate_.clock_, kFsInitLimit, gate_.channels_.fs().init());
      co_return !current_.isNull();
    } catch (const TimeoutException&) {
      if (current_) TsLog::e("ipc", "게이트 실패 — 채널 B 초기화 무응답 (10s 초과)");
    } catch (...) {
      if (current_) TsLog::e("ipc", "게이트 실패 — 채널 B 초기화 예외", std::current_exception());
    }
    co_return enter(initFs, fsInitFailed);
  }

  Bootstrap& gate_;  // Only while `current_` is set.
  const QPointer<QObject> current_;
};

const char* nameOf(BootstrapStage stage) {
  constexpr const char* kNames[] = {
      "idle", "loadingLibrary", "connectingAgent", "waitingAgentReady", "initFs", "ready"};
  return kNames[static_cast<int>(stage)];
}

const char* nameOf(BootstrapFailure failure) {
  constexpr const char* kNames[] = {"libraryNotFound", "agentUnreachable", "agentConnectStuck",
                                    "agentNotReady", "fsInitFailed"};
  return kNames[static_cast<int>(failure)];
}

QString BootstrapState::toString() const {
  QString text = QString("BootstrapState(") + nameOf(stage);
  if (failure) text += QString(", failure: ") + nameOf(*failure);
  if (agentStatus) text += ", agentStatus: " + QString::number(*agentStatus);
  return text + ")";
}

Bootstrap::Bootstrap(Channels& channels, Clock& clock, std::function<void()> probe)
    : channels_(channels), clock_(clock), probe_(probe ? std::move(probe) : probeTsLibraries) {}

void Bootstrap::start() {
  if (current_run_) return;
  current_run_ = std::make_unique<QObject>();
  spawn(Run::through(this));
}

void Bootstrap::retry() {
  current_run_.reset();
  // Before the channels go, so that nobody takes the new ones for ready.
  setState({loadingLibrary});
  channels_.renew();
  start();
}

}  // namespace ui
