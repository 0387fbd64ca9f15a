#include "ui/protocols/form_url.h"

#include <QRegularExpression>

#include "ui/protocols/form_values.h"

namespace ui {
namespace {

struct AddressParts {
  QString host, path;
  std::optional<qint64> port;
};

AddressParts split(const QString& address) {
  static const QRegularExpression with_port(R"(^(.*):(\d+)$)");
  const QString host = address.section('/', 0, 0);
  const QString path = address.mid(host.size());
  const QRegularExpressionMatch match = with_port.match(host);
  if (!match.hasMatch()) return {host, path};
  return {match.captured(1), path, wholeNumberOf(match.captured(2))};
}

}  // namespace

FormUrl parseFormUrl(const QString& text, const QString& fallbackScheme,
                     std::optional<qint64> fallbackPort) {
  const int mark = text.indexOf("://");
  const AddressParts parts = split(mark < 0 ? text : text.mid(mark + 3));
  return {mark < 0 ? fallbackScheme : text.left(mark), parts.host + parts.path,
          parts.port ? parts.port : fallbackPort};
}

QString formatFormUrl(const FormUrl& url) {
  const AddressParts parts = split(url.address);
  const std::optional<qint64> port = url.port ? url.port : parts.port;
  return url.scheme + "://" + parts.host + (port ? ":" + QString::number(*port) : "") + parts.path;
}

FormUrl withSsl(FormUrl url, bool secure) {
  if (url.scheme.endsWith('s')) url.scheme.chop(1);
  if (secure) url.scheme += 's';
  for (const auto& [plain, protected_port] : {std::pair(80, 443), std::pair(21, 990)}) {
    if (url.port == (secure ? plain : protected_port)) url.port = secure ? protected_port : plain;
  }
  return url;
}

FormUrl withAddressOf(FormUrl url, const QString& text) {
  const FormUrl given = parseFormUrl(text);
  const QString scheme = given.scheme.trimmed().toLower();
  if (url.scheme.isEmpty()) {
    url.scheme = given.scheme;
  } else if ((scheme == "https" || scheme == "ftps") && scheme == url.scheme + 's') {
    url = withSsl(url, true);
  }
  url.address = given.address;
  // The last group of an IPv6 address that is still being typed is no port.
  const bool unclosed = given.address.startsWith('[') && !given.address.contains(']');
  if (given.port && !unclosed) url.port = given.port;
  return url;
}

}  // namespace ui
