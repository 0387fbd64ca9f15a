// What every web socket to the push service needs before it opens, in this library and in others.
#pragma once

#include <QString>

class QWebSocket;

namespace vivovoz {

// A key of the group "<application name>Access" in the host's default settings, which names other
// servers than the usual ones; `fallback` when it is unset.
QString AccessSetting(const QString& key, const QString& fallback);

// The key "PushServer"; else the web socket's address at the key "APIServer"; else the default. A
// channel's name is appended to it as it stands.
QString PushServerAddress();

// Adds the authorities that the product brings along to those of the system.
void TrustBundledAuthorities(QWebSocket& socket);

}  // namespace vivovoz
