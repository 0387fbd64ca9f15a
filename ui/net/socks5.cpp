#include "ui/net/socks5.h"

#include <curl/curl.h>

#include <QRegularExpression>

#include "ui/net/proxy_rules.h"

namespace ui {
namespace {

std::exception_ptr failure(const Socks5Proxy& proxy, const QString& message) {
  return std::make_exception_ptr(Socks5Exception(message, proxy.port));
}

// libcurl tells the byte that it didn't like only for a refusal; "?" stands for the others.
QString messageOf(long code, const QString& detail) {
  const QString refused = "SOCKS 5 프록시가 연결을 거절했다 — ";
  switch (code) {
    case CURLPX_BAD_VERSION:
      return detail.contains("initial") ? "SOCKS 5 프록시가 아니다(버전 ?)"
                                        : "SOCKS 5 응답 버전이 틀렸다(?)";
    case CURLPX_BAD_ADDRESS_TYPE:
      return "SOCKS 5 응답의 주소 형식을 모른다(?)";
    case CURLPX_NO_AUTH:
    case CURLPX_UNKNOWN_MODE:
    case CURLPX_GSSAPI_PERMSG:
      return "SOCKS 5 프록시가 고를 수 있는 인증 방식이 없다";
    case CURLPX_CLOSED:
      return "SOCKS 5 프록시가 인사 중에 연결을 닫았다";
    case CURLPX_REPLY_GENERAL_SERVER_FAILURE:
      return refused + "프록시 서버 오류(1)";
    case CURLPX_REPLY_NOT_ALLOWED:
      return refused + "규칙이 막았다(2)";
    case CURLPX_REPLY_NETWORK_UNREACHABLE:
      return refused + "네트워크에 닿지 못한다(3)";
    case CURLPX_REPLY_HOST_UNREACHABLE:
      return refused + "호스트에 닿지 못한다(4)";
    case CURLPX_REPLY_CONNECTION_REFUSED:
      return refused + "목적지가 연결을 거절했다(5)";
    case CURLPX_REPLY_TTL_EXPIRED:
      return refused + "TTL 만료(6)";
    case CURLPX_REPLY_COMMAND_NOT_SUPPORTED:
      return refused + "명령을 지원하지 않는다(7)";
    case CURLPX_REPLY_ADDRESS_TYPE_NOT_SUPPORTED:
      return refused + "주소 형식을 지원하지 않는다(8)";
    case CURLPX_REPLY_UNASSIGNED:
      return refused + "알 수 없는 응답(" +
             QRegularExpression(R"(\((\d+)\)$)").match(detail).captured(1) + ")";
    default:
      return detail;
  }
}

}  // namespace

QString Socks5Proxy::toString() const {
  return "socks5 " + hostPort(host, port) + " 인증=" + (hasAuth() ? "있음" : "없음");
}

Socks5AuthException::Socks5AuthException(const Socks5Proxy& proxy)
    : Socks5Exception(proxy.hasAuth() ? "SOCKS 5 프록시가 사용자 이름 · 비밀번호를 거절했다"
                                      : "SOCKS 5 프록시가 인증을 요구한다 — 비밀번호를 모른다",
                      proxy.port) {}

std::exception_ptr socks5TargetFailure(const Socks5Proxy& proxy, const QString& target_host) {
  const int size = target_host.toUtf8().size();
  if (size > 0 && size <= kLongestSocks5Text) return nullptr;
  return failure(proxy, QString("SOCKS 5 로 보낼 수 없는 목적지 이름이다(%1바이트)").arg(size));
}

std::exception_ptr socks5Timeout(const Socks5Proxy& proxy) {
  return failure(proxy, "SOCKS 5 프록시가 0:00:30.000000 안에 답하지 않았다");
}

std::exception_ptr socks5Failure(const Socks5Proxy& proxy, long curl_proxy_code,
                                 const QString& detail) {
  const bool no_method = curl_proxy_code == CURLPX_NO_AUTH ||
                         curl_proxy_code == CURLPX_UNKNOWN_MODE ||
                         curl_proxy_code == CURLPX_GSSAPI_PERMSG;
  if (curl_proxy_code == CURLPX_USER_REJECTED || (no_method && !proxy.hasAuth())) {
    return std::make_exception_ptr(Socks5AuthException(proxy));
  }
  return failure(proxy, messageOf(curl_proxy_code, detail));
}

}  // namespace ui
