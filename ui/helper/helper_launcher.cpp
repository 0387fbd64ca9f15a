#include "ui/helper/helper_launcher.h"

#include <QFileInfo>

#include "ui/log/ts_log.h"
#include "ui/platform/detached.h"

namespace ui {
namespace {

constexpr int kMostRelaunches = 3;
constexpr std::chrono::seconds kLeastPause(60);

}  // namespace

QString helperExecutablePath() { return bundlePath("Helpers/Tessara_helper"); }

void spawnHelperProcess(const QString& path) {
  if (!QFileInfo(path).isFile()) {
    return TsLog::w("helper", "헬퍼 실행 파일이 없다 — 헬퍼 연동 없이 진행한다");
  }
  try {
    TsLog::m("helper", "헬퍼를 띄웠다 pid=" + QString::number(startDetached(path)));
  } catch (const std::exception& error) {
    TsLog::w("helper", "헬퍼를 띄우지 못했다: " + path, error);
  }
}

Task<> HelperLauncher::spawn(Probe probe) {
  const QPointer alive(this);
  bool answers = false;
  try {
    answers = co_await probe();
  } catch (...) {
    TsLog::w("helper", "헬퍼 응답 확인 중 예외 — 그대로 띄운다", std::current_exception());
  }
  if (answers) TsLog::m("helper", "헬퍼가 이미 응답한다 — spawn 생략");
  if (answers || !alive) co_return;
  last_spawn_ = clock_.elapsed();
  try {
    start_process_();
  } catch (...) {
    TsLog::w("helper", "헬퍼 실행 중 예외", std::current_exception());
  }
}

bool HelperLauncher::mayRelaunch() const {
  return attempts_ < kMostRelaunches &&
         !(last_spawn_ && clock_.elapsed() - *last_spawn_ < kLeastPause);
}

Task<> HelperLauncher::relaunch(Probe probe) {
  if (attempts_ >= kMostRelaunches) {
    TsLog::w("helper", "헬퍼 재실행 상한(3회) — 더 시도하지 않는다");
    return readyTask();
  }
  if (last_spawn_ && clock_.elapsed() - *last_spawn_ < kLeastPause) {
    TsLog::d("helper", "헬퍼 재실행 간격이 안 됐다 — 건너뛴다");
    return readyTask();
  }
  TsLog::m("helper", QString("헬퍼 재실행 시도 %1/%2").arg(++attempts_).arg(kMostRelaunches));
  return spawn(std::move(probe));
}

}  // namespace ui
