#include "ui/ffi/fs_channel.h"

#include "common/scope_exit.h"
#include "platform/unicode.h"
#include "ui/ffi/bindings.h"
#include "ui/ffi/event_receiver.h"
#include "ui/log/ts_log.h"
#include "ui/state/turn_queue.h"
#include "ui/state/worker.h"

namespace ui {
namespace {

constexpr char kShutDown[] = "이미 shutdown() 된 채널이다.";

TurnQueue& queue() {
  static auto* const queue = new TurnQueue;
  return *queue;
}

EventReceiver& sharedReceiver() {
  static auto* const receiver = new EventReceiver(
      "ts3_shim_set_target", "ts3_shim_callback",
      reinterpret_cast<void*>(+[](const char* text, void*) { sharedReceiver().post(text); }));
  return *receiver;
}

// Also ends the wait of a TS3_INIT, and does no harm when there is no session.
Task<int> closeSession() {
  return runOnWorker([] { return Ts3ApiBindings().TS3_SHUTDOWN(); });
}

class FfiFsChannel final : public FsChannel, public std::enable_shared_from_this<FfiFsChannel> {
 public:
  ~FfiFsChannel() override { sharedReceiver().close(this); }

  Task<> init() override;
  Task<> shutdown() override;

 private:
  Task<int> openSession();
  Task<> interruptOpening();
  void registerCallback();
  void onNativeMessage(std::string_view text);

  TS3Receiver registered_ = nullptr;
  bool opening_ = false;  // TS3_INIT runs.
  bool initialised_ = false;
  bool shut_down_ = false;
};

Task<> FfiFsChannel::init() {
  const auto self = shared_from_this();
  if (shut_down_) throw FsChannelException(kShutDown);
  if (initialised_) co_return;
  const Stopwatch watch;
  TsLog::m("ipc", "TS3_INIT 시작");
  int rc = 0;
  try {
    rc = co_await openSession();
  } catch (...) {
    TsLog::m("ipc", "TS3_INIT 실패" + watch.note(), std::current_exception());
    throw;
  }
  if (rc != 0) {
    TsLog::m("ipc", QString("TS3_INIT 실패 rc=%1").arg(rc) + watch.note());
    throw FsChannelException("ts3svc 초기화 실패 (TS3_INIT). ts3svc 가 실행 중인지 확인하세요.",
                             rc);
  }
  TsLog::m("ipc", "TS3_INIT 완료 rc=0" + watch.note());
  if (shut_down_) throw FsChannelException(kShutDown);  // The shutdown's turn closes the session.
  registerCallback();
}

Task<int> FfiFsChannel::openSession() {
  const TurnQueue::Turn turn(queue());
  co_await turn.wait();
  if (shut_down_) throw FsChannelException(kShutDown);
  if (initialised_) co_return 0;
  opening_ = true;
  const ScopeExit opened([this] { opening_ = false; });
  auto job = [] { return Ts3ApiBindings().TS3_INIT("Tessara3"); };
  const int rc = co_await runOnWorker(job);
  initialised_ = rc == 0;
  co_return rc;
}

void FfiFsChannel::registerCallback() {
  if (registered_) return;
  const Ts3ApiBindings api;
  api.TS3_SET_LOGMODULE("[TESSARA   ]");
  if (sharedReceiver().hasShim()) {
    TsLog::m("ipc", "이벤트 복사 심 사용");
  } else {
    TsLog::w("ipc",
             "이벤트 복사 심을 찾지 못했다 — 콜백을 직접 등록한다(이벤트 유실 위험, "
             "docs/backend-issues.md #16)");
  }
  registered_ = reinterpret_cast<TS3Receiver>(
      sharedReceiver().open(this, [this](std::string_view text) { onNativeMessage(text); }));
  if (const int rc = api.TS3_SET_CALLBACK(registered_, nullptr, 0, 0)) {
    throw FsChannelException(
        "ts3svc 이벤트 콜백을 등록하지 못했습니다 (TS3_SET_CALLBACK). shutdown() 으로 정리하세요.",
        rc);
  }
}

void FfiFsChannel::onNativeMessage(std::string_view text) {
  if (!platform::IsUtf8(text)) return;
  std::optional<JsonObject> object = decodeEventObject(text);
  if (!object) return TsLog::w("ipc", "event 파싱 실패 raw=" + excerptOf(text));
  const auto method = object->Find("data/method");
  const FsEvent event{QString::fromStdString(object->TextAt("cmd")),
                      method && method->IsText() ? QString::fromStdString(*method) : QString(),
                      std::move(*object)};
  TsLog::d("ipc", "event cmd=" + event.cmd + " method=" + event.method);
  logPayload("event", text);
  emit received(event);
}

// Again and again, since the first call may come before the worker has begun to wait.
Task<> FfiFsChannel::interruptOpening() {
  while (opening_) co_await closeSession();
}

Task<> FfiFsChannel::shutdown() {
  const auto self = shared_from_this();
  if (std::exchange(shut_down_, true)) co_return;
  TsLog::m("ipc", "shutdown 채널 B");
  sharedReceiver().close(this);
  if (!initialised_ && !opening_) co_return;
  if (registered_)
    Ts3ApiBindings().TS3_REMOVE_CALLBACK(std::exchange(registered_, nullptr), nullptr);
  // The place is taken first, so that no interruption can reach the next channel's session.
  const TurnQueue::Turn turn(queue());
  co_await interruptOpening();
  co_await turn.wait();
  if (std::exchange(initialised_, false)) co_await closeSession();
}

}  // namespace

std::shared_ptr<FsChannel> newFfiFsChannel() { return std::make_shared<FfiFsChannel>(); }

}  // namespace ui
