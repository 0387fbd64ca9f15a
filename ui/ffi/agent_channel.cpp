#include "ui/ffi/agent_channel.h"

#include "platform/unicode.h"
#include "ui/ffi/bindings.h"
#include "ui/ffi/command_exchange.h"
#include "ui/ffi/event_receiver.h"
#include "ui/log/ts_log.h"
#include "ui/state/turn_queue.h"
#include "ui/state/worker.h"

namespace ui {
namespace {

using namespace std::chrono_literals;

constexpr int kConnectTimeoutMs = 10000;
constexpr auto kSlowCommand = 10s;

TurnQueue& queue() {
  static auto* const queue = new TurnQueue;
  return *queue;
}

EventReceiver& sharedReceiver() {
  static auto* const receiver = new EventReceiver(
      "ts_agent_shim_set_target", "ts_agent_shim_callback",
      reinterpret_cast<void*>(+[](const char* text) { sharedReceiver().post(text); }));
  return *receiver;
}

class FfiAgentChannel final : public AgentChannel,
                              public std::enable_shared_from_this<FfiAgentChannel> {
 public:
  ~FfiAgentChannel() override { sharedReceiver().close(this); }

  Task<> connect() override;
  Task<> shutdown() override;

 private:
  Task<IpcEnvelope> exchange(JsonObject command, std::chrono::milliseconds timeout) override;
  void* resolveCallbackTarget();
  Task<int> init(void* callback);
  void onNativeMessage(std::string_view text);

  bool connecting_ = false;
  bool connected_ = false;
  bool session_open_ = false;
  bool shut_down_ = false;
};

Task<> FfiAgentChannel::connect() {
  const auto self = shared_from_this();
  if (shut_down_) throw AgentChannelException("이미 shutdown() 된 채널이다.");
  if (connected_) co_return;
  const Stopwatch watch;
  TsLog::m("ipc", QString("connect 시작 product=Tessara3 timeout=%1ms").arg(kConnectTimeoutMs));
  int rc = 0;
  try {
    connecting_ = true;
    rc = co_await init(resolveCallbackTarget());
    connecting_ = false;
  } catch (...) {
    connecting_ = false;
    sharedReceiver().close(this);
    TsLog::m("ipc", "connect 실패" + watch.note(), std::current_exception());
    throw;
  }
  if (rc != 0) {
    sharedReceiver().close(this);
    TsLog::m("ipc", QString("connect 실패 rc=%1").arg(rc) + watch.note());
    throw AgentChannelException(
        "tsagent 에 연결하지 못했습니다 (INIT). Tessara 가 실행 중인지, ~/Library/Application "
        "Support/Tessara3/tsagent.ini 의 [NET] PORT 가 기록됐는지 확인하세요.",
        rc);
  }
  if (shut_down_) {
    TsLog::m("ipc", "connect 도중 shutdown — 짝 SHUTDOWN 에 맡긴다" + watch.note());
    throw AgentChannelException("connect() 도중 shutdown() 됐다.");
  }
  connected_ = true;
  TsLog::m("ipc", "connect 완료" + watch.note());
}

void* FfiAgentChannel::resolveCallbackTarget() {
  if (sharedReceiver().hasShim()) {
    TsLog::m("ipc", "이벤트 복사 심 사용 (채널 A)");
  } else {
    TsLog::w("ipc",
             "채널 A 이벤트 복사 심을 찾지 못했다 — 콜백을 직접 등록한다(이벤트 유실 위험 — 08-24 "
             "팀 게시 해제 push 무음 증발이 이 경로였다)");
  }
  return sharedReceiver().open(this, [this](std::string_view text) { onNativeMessage(text); });
}

Task<int> FfiAgentChannel::init(void* callback) {
  const TurnQueue::Turn turn(queue());
  co_await turn.wait();
  if (shut_down_) throw AgentChannelException("shutdown() 된 채널이다 — INIT 을 건너뛴다.");
  auto job = [callback = reinterpret_cast<void (*)(const char*)>(callback)] {
    return TsAgentDllBindings().INIT(callback, kConnectTimeoutMs);
  };
  const int rc = co_await runOnWorker(job);
  if (rc == 0) session_open_ = true;
  co_return rc;
}

Task<IpcEnvelope> FfiAgentChannel::exchange(JsonObject command, std::chrono::milliseconds timeout) {
  if (!connected_) throw AgentChannelException("connect() 를 먼저 호출해야 합니다 (INIT 미완료).");
  const std::string word = command.TextAt("cmd"), request = command.ToText();
  const QString cmd = QString::fromStdString(word);
  TsLog::d("ipc", "send cmd=" + cmd);
  logPayload("send", request);
  const Stopwatch watch;
  auto job = [request, size = firstReplyBufferSize(word), timeout] {
    return sendCommandWithRetry(TsAgentDllBindings().SEND_COMMAND, request, size,
                                static_cast<int>(timeout.count()));
  };
  try {
    const std::string text = co_await runOnWorker(std::move(job));
    IpcEnvelope reply = IpcEnvelope::parse(text);
    const QString outcome = QString(" code=%1").arg(reply.code) + watch.note();
    TsLog::d("ipc", "recv cmd=" + reply.responseOf + outcome);
    if (watch.elapsed() >= kSlowCommand) TsLog::w("ipc", "느린 명령 cmd=" + cmd + outcome);
    logPayload("recv", text);
    co_return reply;
  } catch (const AgentChannelException& error) {
    const QString rc = error.rc ? QString(" rc=%1").arg(*error.rc) : QString();
    TsLog::e("ipc", "send 실패 cmd=" + cmd + rc + watch.note(), error);
    throw;
  } catch (...) {
    TsLog::e("ipc", "send 실패 cmd=" + cmd + watch.note(), std::current_exception());
    throw;
  }
}

void FfiAgentChannel::onNativeMessage(std::string_view text) {
  if (!platform::IsUtf8(text)) {
    return TsLog::w("ipc", "이벤트 문자열을 읽지 못했다 — 한 건을 버린다");
  }
  std::optional<JsonObject> object = decodeEventObject(text);
  if (!object) return TsLog::w("ipc", "이벤트 JSON 해석 실패 — " + excerptOf(text));
  const AgentEvent event{QString::fromStdString(object->TextAt("cmd")), std::move(*object)};
  TsLog::d("ipc", "event cmd=" + event.cmd);
  logPayload("event", text);
  emit received(event);
}

Task<> FfiAgentChannel::shutdown() {
  const auto self = shared_from_this();
  if (std::exchange(shut_down_, true)) co_return;
  TsLog::m("ipc", "shutdown 채널 A");
  sharedReceiver().close(this);
  if (!std::exchange(connected_, false) && !connecting_) co_return;
  const TurnQueue::Turn turn(queue());
  co_await turn.wait();
  if (!session_open_) co_return;
  auto job = [] { TsAgentDllBindings().SHUTDOWN(); };
  co_await runOnWorker(job);
  session_open_ = false;
}

}  // namespace

std::shared_ptr<AgentChannel> newFfiAgentChannel() { return std::make_shared<FfiAgentChannel>(); }

}  // namespace ui
