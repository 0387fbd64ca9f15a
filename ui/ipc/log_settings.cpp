#include "ui/ipc/log_settings.h"

#include "common/json_of.h"
#include "common/path.h"
#include "ui/ffi/agent_channel.h"
#include "ui/log/log_path.h"
#include "ui/log/ts_log.h"

namespace ui {
namespace {

void takeLevel(const QString& name) {
  const std::optional<TsLogLevel> level = parseTsLogLevel(name);
  if (!level) {
    return TsLog::w("app", QString("알 수 없는 loglevel=\"%1\" — 현재 레벨(%2) 유지")
                               .arg(name, tsLogLevelLabel(TsLog::level())));
  }
  TsLog::m("app", "로그 레벨 반영 loglevel=" + tsLogLevelLabel(*level) + " (get_settings)");
  TsLog::setLevel(*level);
}

void compareFolder(const std::string& theirs) {
  const std::optional<QString> ours = tsLogFolder();
  if (!ours || remove_tail_slashes(theirs) == remove_tail_slashes(ours->toStdString())) return;
  TsLog::w("app",
           QString("log_path 불일치 — tsagent=\"%1\" 우리=\"%2\" (커스텀 설치 경로일 수 있다)")
               .arg(QString::fromStdString(theirs), *ours));
}

}  // namespace

Task<> applyLogSettings(AgentChannel& agent) {
  const JsonObject request = JsonOf({{"cmd", "get_settings"}});
  IpcEnvelope reply;
  try {
    reply = co_await agent.send(request);
  } catch (...) {
    TsLog::w("app",
             "get_settings 실패 — 로그 레벨은 기본값(" + tsLogLevelLabel(TsLog::level()) +
                 ")을 유지한다",
             std::current_exception());
    co_return;
  }
  const JsonObject settings = reply.data["data"];
  if (!settings.IsObject()) {
    TsLog::w("app", "get_settings 본문(data.data)이 객체가 아니다 — 레벨 유지");
    co_return;
  }
  if (settings["loglevel"].IsText()) takeLevel(QString::fromStdString(settings["loglevel"]));
  if (settings["log_path"].IsText()) compareFolder(settings["log_path"]);
}

void followLogSettings(const StateHolder<BootstrapState>& gate, AgentChannel& agent) {
  gate.follow(&agent, [&gate, &agent] {
    if (gate.state().ready()) spawn(applyLogSettings(agent));
  });
}

}  // namespace ui
