#include "push/socket_setup.h"

#include <QCoreApplication>
#include <QSettings>
#include <QSslConfiguration>
#include <QWebSocket>
#include <system_error>

#include "common/http/curl_runtime.h"
#include "common/servers.h"
#include "platform/user_defaults.h"

namespace vivovoz {

QString AccessSetting(const QString& key, const QString& fallback) try {
  const QString application = QCoreApplication::applicationName();
  const QVariant value = QSettings().value(application + "Access/" + key);
  if (!value.isNull()) return value.toString();
  // On macOS these two are one store. The interface reads this one, and both must use one server.
  const auto preference = platform::ReadUserDefault(("com.orvel." + application).toStdString(),
                                                    (application + "Access." + key).toStdString());
  return preference ? QString::fromStdString(*preference) : fallback;
} catch (const std::system_error&) {
  return fallback;
}

QString PushServerAddress() {
  const std::string api = AccessSetting("APIServer", {}).toStdString();
  const std::string usual = api.starts_with("http") ? PushUrlOf(api) : GetPushUrl();
  return AccessSetting("PushServer", QString::fromStdString(usual));
}

void TrustBundledAuthorities(QWebSocket& socket) {
  const auto bundled =
      QSslCertificate::fromData(QByteArray::fromStdString(ReadBundledAuthorities()), QSsl::Pem);
  if (bundled.isEmpty()) return;
  QSslConfiguration configuration = socket.sslConfiguration();
  // Once a list is set, Qt no longer looks the system's up by itself.
  configuration.setCaCertificates(QSslConfiguration::systemCaCertificates() + bundled);
  socket.setSslConfiguration(configuration);
}

}  // namespace vivovoz
