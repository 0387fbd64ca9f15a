#include "ui/helper/helper_client.h"

#include "common/json_of.h"
#include "ui/helper/helper_transport.h"
#include "ui/log/ts_log.h"
#include "ui/state/worker.h"

namespace ui {
namespace {

constexpr int kFailuresOfTheDead = 3;

}  // namespace

Task<> HelperClient::send(QString op, QString message) {
  const QPointer alive(this);
  const JsonObject request = JsonOf({{"op", op.toStdString()}, {"msg", message.toStdString()}});
  auto job = [path = path_, request] { HelperConnection(path).write(request); };
  const TurnQueue::Turn turn(queue_);
  co_await turn.wait();
  TsLog::d("helper", "send op=" + op);
  TsLog::v("helper", "send payload=" + QString::fromStdString(request.ToText()));
  try {
    co_await runOnWorker(std::move(job));
  } catch (...) {
    if (alive) countFailure(op, std::current_exception());
    co_return;
  }
  if (!alive || failures_ == 0) co_return;
  TsLog::m("helper",
           QString("헬퍼 전송 회복 (연속 실패 %1 회 뒤)").arg(std::exchange(failures_, 0)));
}

void HelperClient::countFailure(const QString& op, const std::exception_ptr& error) {
  ++failures_;
  TsLog::w("helper",
           QString("헬퍼 전송 실패 op=%1 (%2/%3)").arg(op).arg(failures_).arg(kFailuresOfTheDead),
           error);
  if (failures_ < kFailuresOfTheDead) return;
  failures_ = 0;
  try {
    emit dead();
  } catch (...) {
    TsLog::w("helper", "헬퍼 사망 처리 중 예외", std::current_exception());
  }
}

Task<bool> HelperClient::probe() {
  auto job = [path = path_] { const HelperConnection connection(path); };
  const TurnQueue::Turn turn(queue_);
  co_await turn.wait();
  try {
    co_await runOnWorker(std::move(job));
  } catch (const std::exception& error) {
    TsLog::d("helper", QString("probe — 응답 없음 (%1)").arg(error.what()));
    co_return false;
  }
  TsLog::d("helper", "probe — 헬퍼가 응답한다");
  co_return true;
}

}  // namespace ui
