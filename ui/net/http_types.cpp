#include "ui/net/http_types.h"

#include <QStringList>
#include <QUrl>

#include "ui/net/socks5.h"
#include "ui/state/task.h"

namespace ui {
namespace {

constexpr int kUnauthorized = 401;
constexpr int kProxyAuthenticationRequired = 407;

std::string describe(HttpFailure kind, const std::string& detail) {
  return std::string("HttpException [") + nameOf(kind) + "]: " + detail;
}

}  // namespace

QString encodeQuery(const HttpFields& fields) {
  QStringList pairs;
  for (const auto& [name, value] : fields) {
    pairs << QUrl::toPercentEncoding(name) + "=" + QUrl::toPercentEncoding(value);
  }
  return pairs.join('&');
}

void HttpRequest::setForm(const HttpFields& fields) {
  headers.emplace_back("Content-Type", "application/x-www-form-urlencoded");
  body = encodeQuery(fields).toStdString();
}

void HttpRequest::setJson(const JsonObject& value) {
  headers.emplace_back("Content-Type", "application/json");
  body = value.ToText();
}

JsonObject HttpResponse::json() const { return JsonObject::Parse(body).value_or(JsonObject()); }

std::optional<QString> HttpResponse::header(const QString& name) const {
  QStringList values;
  for (const QString& line : QString::fromStdString(headerBlock).split('\n')) {
    if (line.startsWith(name + ":", Qt::CaseInsensitive)) values << line.section(':', 1).trimmed();
  }
  return values.size() == 1 ? std::optional(values.front()) : std::nullopt;
}

const char* nameOf(HttpFailure kind) {
  constexpr const char* kNames[] = {
      "connectionTimeout", "sendTimeout",     "receiveTimeout", "badCertificate",
      "badResponse",       "connectionError", "unknown"};
  return kNames[static_cast<int>(kind)];
}

HttpException::HttpException(HttpResponse response)
    : std::runtime_error(
          describe(HttpFailure::badResponse, "HTTP " + std::to_string(response.status))),
      kind(HttpFailure::badResponse),
      response(std::move(response)) {}

HttpException::HttpException(HttpFailure kind, std::exception_ptr cause)
    : std::runtime_error(describe(kind, errorText(cause).toStdString())),
      kind(kind),
      cause(std::move(cause)) {}

std::optional<int> HttpException::status() const {
  return response ? std::optional(response->status) : std::nullopt;
}

ProxyTunnelException::ProxyTunnelException(int status)
    : std::runtime_error("Proxy failed to establish tunnel (" + std::to_string(status) + ")"),
      status(status) {}

std::optional<int> httpStatusOf(const std::exception_ptr& error) {
  try {
    std::rethrow_exception(error);
  } catch (const HttpException& failure) {
    return failure.status();
  } catch (...) {
    return std::nullopt;
  }
}

bool isProxyAuthFailure(const std::exception_ptr& error) {
  try {
    if (error) std::rethrow_exception(error);
  } catch (const HttpException& failure) {
    return failure.status() == kProxyAuthenticationRequired || isProxyAuthFailure(failure.cause);
  } catch (const ProxyTunnelException& failure) {
    // Some proxies say 401 to a wrong password, and here nobody else can have said it.
    return failure.status == kProxyAuthenticationRequired || failure.status == kUnauthorized;
  } catch (const Socks5AuthException&) {
    return true;
  } catch (...) {
  }
  return false;
}

}  // namespace ui
