// An address that comes from a server is followed only when it is http or https.
#pragma once

class QUrl;

bool IsWebAddress(const QUrl& address);
void OpenWebAddress(const QUrl& address);  // In the default browser. GUI thread only.
