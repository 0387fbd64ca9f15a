#include "ui/settings/app_proxy.h"

#include <QPointer>

#include "platform/user_defaults.h"
#include "ui/log/ts_log.h"
#include "ui/net/proxy_rules.h"
#include "ui/prefs/secret_text.h"
#include "ui/prefs/ui_prefs.h"
#include "ui/util/log_words.h"

namespace ui {
namespace {

constexpr char kPasswordKey[] = "orvel.proxy.password";
constexpr char kPassphrase[] = "proxy_password";

// Only the type of the error: its message might hold a piece of the password.
void warnOfCopy(const char* line) {
  TsLog::w("app", QString(line).arg(errorTypeName(std::current_exception())));
}

}  // namespace

std::optional<QString> ProxyPasswordStore::read() const {
  const QString stored = readUiPref(kPasswordKey).value_or("");
  try {
    const QString password = stored.isEmpty() ? "" : decodeSecretText(stored, kPassphrase);
    if (!password.isEmpty()) return password;
  } catch (...) {
    warnOfCopy("프록시 비밀번호 사본을 읽지 못했다 (%1) — 없는 것으로 본다");
  }
  return std::nullopt;
}

void ProxyPasswordStore::write(const QString& password) const {
  if (password.isEmpty()) return clear();
  try {
    platform::WriteUserDefault(kPreferencesDomain, kPasswordKey,
                               encodeSecretText(password, kPassphrase).toStdString());
  } catch (...) {
    warnOfCopy("프록시 비밀번호 사본을 쓰지 못했다 (%1) — 다음 실행에서 다시 넣어야 한다");
  }
}

void ProxyPasswordStore::clear() const {
  try {
    if (readUiPref(kPasswordKey)) {
      platform::WriteUserDefault(kPreferencesDomain, kPasswordKey, std::nullopt);
    }
  } catch (...) {
    warnOfCopy("프록시 비밀번호 사본을 지우지 못했다 (%1)");
  }
}

Task<> AppProxy::apply(AgentProxySettings settings) {
  const QPointer alive(this);
  const int number = ++applies_;
  syncPassword(settings);
  AppProxyRoute route = settings.useSystemProxy ? AppProxyRoute::environment() : ownRoute(settings);
  if (settings.useSystemProxy) {
    try {
      const std::optional<SystemProxy> system = co_await read_system_();
      if (system && (system->http || system->https)) route = AppProxyRoute::proxy(*system);
    } catch (...) {
      TsLog::w("app", "시스템 프록시를 읽지 못했다 — 환경 변수를 따른다", std::current_exception());
    }
  }
  if (!alive || number != applies_) co_return;
  route_.set(route);
  TsLog::m("app", "앱 요청 프록시 반영 — " + route.toString());
}

void AppProxy::syncPassword(const AgentProxySettings& settings) {
  if (!settings.password.isEmpty()) {
    password_ = settings.password;
    passwordStore.write(settings.password);
  } else if (!settings.clearPassword && !settings.legacyPassword.value_or("").isEmpty()) {
    password_ = settings.legacyPassword;
  } else if (settings.clearPassword || !settings.passwordSet) {
    password_.reset();
    passwordStore.clear();
  } else if (!password_) {
    password_ = passwordStore.read();
  }
}

AppProxyRoute AppProxy::ownRoute(const AgentProxySettings& settings) const {
  if (settings.address.isEmpty() || portOrZero(settings.port) == 0) return AppProxyRoute::direct();
  if (settings.type == AgentProxySettings::kHttp) {
    const QString proxy = hostPort(settings.address, settings.port);
    return AppProxyRoute::proxy({proxy, proxy, {}}, authOf(settings.user, password_));
  }
  if (settings.type != AgentProxySettings::kSocks5) return AppProxyRoute::direct();
  Socks5Proxy proxy;
  proxy.host = bareHost(settings.address);
  proxy.port = settings.port;
  if (socks5AuthUsable(settings.user, password_)) {
    proxy.user = settings.user;
    proxy.password = password_;
  }
  return AppProxyRoute::socks5(proxy);
}

}  // namespace ui
