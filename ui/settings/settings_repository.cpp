#include "ui/settings/settings_repository.h"

#include <QPointer>

#include "common/json_of.h"
#include "ui/auth/token_store.h"
#include "ui/log/ts_log.h"
#include "ui/settings/app_proxy.h"
#include "ui/util/json_fields.h"

namespace ui {
namespace {

// Gives a reply whose code is 0.
Task<IpcEnvelope> send(AgentChannel& agent, JsonObject request) {
  const QString command = looseTextOf(request, "cmd");
  IpcEnvelope reply;
  try {
    reply = co_await agent.send(request);
  } catch (...) {
    throw SettingsIpcException(command + " 를 보내지 못했다", std::current_exception());
  }
  if (reply.code == 0) co_return reply;
  const QString code = QString::number(reply.code);
  TsLog::w("ipc", command + " 가 code=" + code + " 로 돌아왔다");
  throw SettingsIpcException(command + " 가 실패했다 (code=" + code + ")", nullptr, reply.code);
}

Task<JsonObject> get(AgentChannel& agent, const char* command) {
  const JsonObject request = JsonOf({{"cmd", command}});
  const IpcEnvelope reply = co_await send(agent, request);
  JsonObject body = memberOf(reply.data, "data");
  if (!body.IsObject()) throw SettingsIpcException(QString(command) + " 에 data.data 가 없다");
  co_return body;
}

Task<> put(AgentChannel& agent, const char* command, JsonObject data) {
  const JsonObject request = JsonOf({{"cmd", command}, {"data", data}});
  co_await send(agent, request);
  TsLog::m("ipc", QString(command) + " 를 보냈다");
}

Task<> syncProxy(SettingsRepository& repository) {
  try {
    co_await repository.getProxySettings();
  } catch (...) {
    TsLog::w("app", "전역 프록시를 읽지 못했다 — 앱 요청은 환경 변수를 따른다",
             std::current_exception());
  }
}

}  // namespace

Task<AgentSettings> SettingsRepository::getSettings() {
  const JsonObject body = co_await get(agent_, "get_settings");
  co_return AgentSettings::fromJson(body);
}

Task<> SettingsRepository::setSettings(AgentSettings settings) {
  return put(agent_, "set_settings", settings.toWire());
}

Task<> SettingsRepository::mountAtStart() {
  const std::optional<QString> token = tokens_.readToken();
  if (!token) throw SettingsIpcException("mount_at_start — 저장된 토큰이 없다");
  const JsonObject request =
      JsonOf({{"cmd", "mount_at_start"}, {"owner", token->toStdString()}, {"data", JsonOf({})}});
  co_await send(agent_, request);
  TsLog::m("ipc", "mount_at_start 를 보냈다 (결과는 이벤트로 온다)");
}

Task<AgentProxySettings> SettingsRepository::getProxySettings() {
  const QPointer alive(this);
  const JsonObject body = co_await get(agent_, "get_proxy_settings");
  AgentProxySettings settings = AgentProxySettings::fromJson(body);
  if (alive) co_await proxy_.apply(settings);
  co_return settings;
}

Task<> SettingsRepository::setProxySettings(AgentProxySettings settings) {
  const QPointer alive(this);
  co_await put(agent_, "set_proxy_settings", settings.toWire());
  if (alive) co_await proxy_.apply(settings);
}

void followProxySettings(const StateHolder<BootstrapState>& gate, SettingsRepository& repository) {
  const auto reached = std::make_shared<bool>(false);
  gate.follow(&repository, [&gate, &repository, reached] {
    const bool now = gate.state().stage > BootstrapStage::connectingAgent;
    if (!std::exchange(*reached, now) && now) spawn(syncProxy(repository));
  });
}

}  // namespace ui
