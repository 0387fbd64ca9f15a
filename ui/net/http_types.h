// A request of the interface, its answer, and its failure.
#pragma once

#include <QString>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

#include "common/json_object.h"

namespace ui {

using HttpFields = std::vector<std::pair<QString, QString>>;

// "a=1&b=2" in that order, percent-encoded.
QString encodeQuery(const HttpFields& fields);

struct HttpRequest {
  // Each makes it a POST with that body and its content type.
  void setForm(const HttpFields& fields);
  void setJson(const JsonObject& value);

  QString url;  // Whole, or what follows the client's base address.
  HttpFields query;
  HttpFields headers;
  std::optional<std::string> body;  // Without one, it is a GET.
};

struct HttpResponse {
  QString text() const { return QString::fromStdString(body); }
  JsonObject json() const;  // Null when the body is no JSON.
  // The value of the header with that name, in any capitals, if there is exactly one.
  std::optional<QString> header(const QString& name) const;

  int status = 0;
  std::string body;
  std::string headerBlock;
};

enum class HttpFailure {
  connectionTimeout,
  sendTimeout,
  receiveTimeout,
  badCertificate,
  badResponse,  // A status outside 200 to 299.
  connectionError,
  unknown,
};

const char* nameOf(HttpFailure kind);

// Its text holds neither the address, which may hold a secret, nor the body.
class HttpException : public std::runtime_error {
 public:
  explicit HttpException(HttpResponse response);
  HttpException(HttpFailure kind, std::exception_ptr cause);

  std::optional<int> status() const;

  const HttpFailure kind;
  const std::optional<HttpResponse> response;
  const std::exception_ptr cause;
};

// An HTTP proxy would not connect us.
class ProxyTunnelException : public std::runtime_error {
 public:
  explicit ProxyTunnelException(int status);

  const int status;
};

// The status, when the error is a server's answer.
std::optional<int> httpStatusOf(const std::exception_ptr& error);

// Whether a proxy has refused the credentials, or wants some.
bool isProxyAuthFailure(const std::exception_ptr& error);

}  // namespace ui
