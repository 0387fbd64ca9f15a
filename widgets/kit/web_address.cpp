#include "widgets/kit/web_address.h"

#include <QDesktopServices>
#include <QUrl>

bool IsWebAddress(const QUrl& address) {
  return address.scheme() == "http" || address.scheme() == "https";
}

void OpenWebAddress(const QUrl& address) {
  // The rest of the address may hold a token.
  if (!IsWebAddress(address) || !QDesktopServices::openUrl(address))
    qWarning("Can't open an address of the scheme \"%s\"", qUtf8Printable(address.scheme()));
}
