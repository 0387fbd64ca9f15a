#include "ui/net/app_http.h"

#include "common/http/curl_impl.h"
#include "ui/net/proxy_rules.h"
#include "ui/state/worker.h"

namespace ui {
namespace {

using SteadyClock = std::chrono::steady_clock;

// One request on a handle of its own. Blocks.
class Exchange {
 public:
  Exchange(const HttpOptions& options, const ProxyChoice& proxy)
      : options_(options), proxy_(proxy), socks_(std::get_if<Socks5Proxy>(&proxy)) {}

  HttpResponse perform(const QString& url, const HttpRequest& request) {
    if (const auto failure = socks_ ? socks5TargetFailure(*socks_, QUrl(url).host()) : nullptr) {
      throw HttpException(HttpFailure::connectionError, failure);
    }
    curl_.SetServerURL(url.toStdString());
    for (const auto& [name, value] : request.headers) {
      curl_.AddHeader(name.toStdString(), value.toStdString());
    }
    useProxy();
    curl_.SetConnectionTimeout(connectLimit().count());
    curl_.SetLowSpeedTimeout(0);
    body_size_ = request.body ? static_cast<curl_off_t>(request.body->size()) : 0;
    curl_.SetAbort([this] { return hasStalled(); });

    const _CURLRTN result = request.body ? curl_.PerformPost(*request.body) : curl_.PerformGet();
    if (result.code != CURLE_OK) throw HttpException(kindOf(result.code), causeOf(result));
    HttpResponse response{result.status, std::string(result.Body()),
                          result.headers ? *result.headers : ""};
    if (!result.Succeeded()) throw HttpException(std::move(response));
    return response;
  }

 private:
  template <class Number>
  Number info(CURLINFO kind) const {
    Number number = 0;
    curl_easy_getinfo(curl_.GetCURL(), kind, &number);
    return number;
  }

  std::chrono::seconds connectLimit() const {
    return socks_ ? std::min(options_.connectTimeout, kSocks5HandshakeLimit)
                  : options_.connectTimeout;
  }

  // The route has had the last word, so libcurl must not read the environment.
  void useProxy() {
    CURL* const handle = curl_.GetCURL();
    if (const auto* http = std::get_if<HttpProxy>(&proxy_)) {
      curl_.SetProxy({ProxyKind::kHttp, hostPort(http->host, http->port).toStdString(), 0,
                      http->user.toStdString(), http->password.toStdString()});
    } else if (socks_) {
      const bool auth = socks_->hasAuth();
      curl_.SetProxy(
          {ProxyKind::kSocks5, "socks5h://" + hostPort(socks_->host, socks_->port).toStdString(), 0,
           auth ? socks_->user->toStdString() : "", auth ? socks_->password->toStdString() : ""});
      curl_easy_setopt(handle, CURLOPT_SOCKS5_AUTH, CURLAUTH_BASIC);
    } else {
      curl_easy_setopt(handle, CURLOPT_PROXY, "");
    }
    curl_easy_setopt(handle, CURLOPT_NOPROXY, "localhost,127.0.0.0/8,::1");  // After a redirect.
  }

  bool isSending() const { return info<curl_off_t>(CURLINFO_SIZE_UPLOAD_T) < body_size_; }

  bool hasStalled() {
    const curl_off_t moved = info<curl_off_t>(CURLINFO_SIZE_UPLOAD_T) +
                             info<curl_off_t>(CURLINFO_SIZE_DOWNLOAD_T) +
                             info<long>(CURLINFO_HEADER_SIZE);
    const bool connecting = info<long>(CURLINFO_REQUEST_SIZE) == 0;
    if (std::exchange(moved_, moved) != moved || connecting) last_move_ = SteadyClock::now();
    return SteadyClock::now() - last_move_ >
           (isSending() ? options_.sendTimeout : options_.receiveTimeout);
  }

  HttpFailure kindOf(CURLcode code) const {
    switch (code) {
      case CURLE_OPERATION_TIMEDOUT:
        return HttpFailure::connectionTimeout;
      case CURLE_ABORTED_BY_CALLBACK:
        return isSending() ? HttpFailure::sendTimeout : HttpFailure::receiveTimeout;
      case CURLE_PEER_FAILED_VERIFICATION:
        return HttpFailure::badCertificate;
      case CURLE_COULDNT_RESOLVE_PROXY:
      case CURLE_COULDNT_RESOLVE_HOST:
      case CURLE_COULDNT_CONNECT:
      case CURLE_PROXY:
      case CURLE_SSL_CONNECT_ERROR:
      case CURLE_SEND_ERROR:
      case CURLE_RECV_ERROR:
      case CURLE_GOT_NOTHING:
        return HttpFailure::connectionError;
      default:
        return HttpFailure::unknown;
    }
  }

  std::exception_ptr causeOf(const _CURLRTN& result) const {
    const std::string detail =
        result.error.empty() ? curl_easy_strerror(result.code) : result.error;
    if (socks_ && result.code == CURLE_PROXY) {
      return socks5Failure(*socks_, info<long>(CURLINFO_PROXY_ERROR), detail.c_str());
    }
    if (socks_ && result.code == CURLE_OPERATION_TIMEDOUT &&
        connectLimit() == kSocks5HandshakeLimit) {
      return socks5Timeout(*socks_);
    }
    if (const long status = info<long>(CURLINFO_HTTP_CONNECTCODE); status >= 300) {
      return std::make_exception_ptr(ProxyTunnelException(static_cast<int>(status)));
    }
    return std::make_exception_ptr(std::runtime_error(detail));
  }

  const HttpOptions& options_;
  const ProxyChoice& proxy_;
  const Socks5Proxy* const socks_;
  CURLImpl curl_;
  curl_off_t body_size_ = 0;
  curl_off_t moved_ = 0;
  SteadyClock::time_point last_move_ = SteadyClock::now();
};

QString wholeUrl(const HttpOptions& options, const HttpRequest& request) {
  QString url = QUrl(request.url).isRelative() ? options.baseUrl + request.url : request.url;
  if (!request.query.empty()) url += (url.contains('?') ? "&" : "?") + encodeQuery(request.query);
  return url;
}

}  // namespace

AppRequestClient newAppRequestClient(const StateHolder<AppProxyRoute>& route, HttpOptions options) {
  return {[&route, options = std::move(options)](HttpRequest request) {
    const QString url = wholeUrl(options, request);
    return runOnWorker([options, url, request, proxy = route.state().resolve(QUrl(url))] {
      if (const QString scheme = QUrl(url).scheme(); scheme != "http" && scheme != "https") {
        throw HttpException(HttpFailure::unknown,
                            std::make_exception_ptr(std::runtime_error("not an http(s) address")));
      }
      return Exchange(options, proxy).perform(url, request);
    });
  }};
}

}  // namespace ui
