#include "ui/net/proxy_rules.h"

#include <QRegularExpression>

#include "ui/log/ts_log.h"
#include "ui/net/socks5.h"

namespace ui {
namespace {

bool bothGiven(const QString& user, const std::optional<QString>& password) {
  return !user.isEmpty() && password && !password->isEmpty();
}

}  // namespace

QString hostPort(const QString& host, int port) {
  const bool needs_brackets = host.contains(':') && !host.startsWith('[');
  return (needs_brackets ? "[" + host + "]" : host) + ":" + QString::number(port);
}

QString bareHost(const QString& host) {
  return host.startsWith('[') && host.endsWith(']') ? host.mid(1).chopped(1) : host;
}

bool isLoopback(const QString& host) {
  return host.toLower() == "localhost" || bareHost(host) == "::1" || host.startsWith("127.");
}

bool isSecure(const QUrl& url) { return url.scheme() == "https" || url.scheme() == "wss"; }

int effectivePort(const QUrl& url) { return url.port(isSecure(url) ? 443 : 80); }

bool bypassMatches(const QString& entry, const QString& host) {
  if (entry.toLower() == "<local>") return !host.contains('.');
  QStringList pieces = entry.toLower().split('*');
  for (QString& piece : pieces) piece = QRegularExpression::escape(piece);
  return host.toLower().contains(
      QRegularExpression(QRegularExpression::anchoredPattern(pieces.join(".*"))));
}

std::optional<QString> authOf(const QString& user, const std::optional<QString>& password) {
  if (!bothGiven(user, password)) return std::nullopt;
  if (user.contains(QRegularExpression("[:@;]")) || user != user.trimmed() ||
      password->contains(';') || *password != password->trimmed()) {
    TsLog::w("app", "프록시 계정에 쓸 수 없는 글자가 있다 — 앱 요청은 인증 없이 나간다");
    return std::nullopt;
  }
  return user + ":" + *password;
}

bool socks5AuthUsable(const QString& user, const std::optional<QString>& password) {
  if (!bothGiven(user, password)) return false;
  if (std::max(user.toUtf8().size(), password->toUtf8().size()) <= kLongestSocks5Text) return true;
  TsLog::w("app", "SOCKS 5 계정이 255 바이트를 넘는다 — 앱 요청은 인증 없이 나간다");
  return false;
}

}  // namespace ui
