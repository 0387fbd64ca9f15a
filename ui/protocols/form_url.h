// The value of an address control, in the three parts that it shows.
#pragma once

#include <QString>
#include <optional>

namespace ui {

struct FormUrl {
  bool operator==(const FormUrl&) const = default;

  QString scheme;
  QString address;  // Host and path, without the port.
  std::optional<qint64> port;
};

FormUrl parseFormUrl(const QString& text, const QString& fallbackScheme = QString(),
                     std::optional<qint64> fallbackPort = std::nullopt);
QString formatFormUrl(const FormUrl& url);

// With or without the scheme's final "s". The usual ports of HTTP and FTP follow.
FormUrl withSsl(FormUrl url, bool secure);

// `url` with the host, path and port that `text` names. Its scheme stays, unless it is empty or
// `text` asks for its secure form: a password must not go in the clear to an address that was
// given as https.
FormUrl withAddressOf(FormUrl url, const QString& text);

}  // namespace ui
