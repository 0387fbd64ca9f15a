#include "ui/flavor/flavor.h"

#include <QUrl>

#include "common/servers.h"
#include "platform/user_defaults.h"
#include "ui/log/ts_log.h"

namespace ui {
namespace {

std::optional<QString> validAddress(const char* key, const std::optional<QString>& value) {
  if (!value) return std::nullopt;
  QString address = value->trimmed();
  const QUrl url(address, QUrl::StrictMode);
  if (url.host().isEmpty() || (url.scheme() != "http" && url.scheme() != "https")) {
    TsLog::w("app", QString("서버 덮어쓰기 %1=\"%2\" 은(는) http(s) 주소 꼴이 아니라 무시한다")
                        .arg(key, *value));
    return std::nullopt;
  }
  while (address.endsWith('/')) address.chop(1);
  return address;
}

std::optional<QString> readOverride(const std::string& key) {
  const auto value = platform::ReadUserDefault("com.orvel.Tessara3", "Tessara3Access." + key);
  return value ? std::optional(QString::fromStdString(*value)) : std::nullopt;
}

}  // namespace

Flavor Flavor::builtIn() {
  const QString server = QString::fromStdString(GetServerUrl());
  return {.apiServer = server,
          .ssoServer = server,
          .pushServer = QString::fromStdString(GetPushUrl()),
          .webSite = server};
}

Flavor Flavor::copyWithServers(const std::optional<QString>& api,
                               const std::optional<QString>& sso) const {
  Flavor copy = *this;
  copy.apiServer = api.value_or(apiServer);
  copy.ssoServer = sso.value_or(ssoServer);
  if (api) copy.pushServer = QString::fromStdString(PushUrlOf(api->toStdString()));
  return copy;
}

Flavor applyServerOverride(const std::optional<QString>& api, const std::optional<QString>& sso) {
  const auto valid_api = validAddress("APIServer", api);
  const auto valid_sso = validAddress("SSOServer", sso);
  if (valid_api || valid_sso) {
    TsLog::m("app", QString("서버 덮어쓰기(QSettings Tessara3Access): API=%1 SSO=%2")
                        .arg(valid_api.value_or("-"), valid_sso.value_or("-")));
  }
  return Flavor::builtIn().copyWithServers(valid_api, valid_sso);
}

Flavor loadFlavorWithServerOverride() {
  try {
    return applyServerOverride(readOverride("APIServer"), readOverride("SSOServer"));
  } catch (...) {
    TsLog::w("app", "서버 덮어쓰기를 읽지 못했다", std::current_exception());
    return Flavor::builtIn();
  }
}

}  // namespace ui
