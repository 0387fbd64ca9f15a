// The small rules of which a proxy route is built.
#pragma once

#include <QString>
#include <QUrl>
#include <optional>

namespace ui {

// "host:port", with an IPv6 address in brackets.
QString hostPort(const QString& host, int port);
// Without the brackets of an IPv6 address.
QString bareHost(const QString& host);

bool isLoopback(const QString& host);
bool isSecure(const QUrl& url);  // https or wss.
int effectivePort(const QUrl& url);

// "<local>" is every name without a dot, and "*" any run of characters. Case doesn't count.
bool bypassMatches(const QString& entry, const QString& host);

// "user:password" for an HTTP proxy. Nothing when either is empty, and, with a warning, when they
// hold characters that can't be used.
std::optional<QString> authOf(const QString& user, const std::optional<QString>& password);
// The same question for a SOCKS 5 proxy.
bool socks5AuthUsable(const QString& user, const std::optional<QString>& password);

}  // namespace ui
