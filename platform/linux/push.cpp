#include "platform/push.h"

#include <curl/curl.h>
#include <poll.h>

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>

namespace {

constexpr long kConnectSeconds = 30;
constexpr long kKeepAliveSeconds = 20;
constexpr int kWaitMilliseconds = 1000;
constexpr size_t kLongestMessage = 16 << 20;

struct Target {
  IPushCallback* callback;
  std::string proxy_uri;
  std::string proxy_user;
  std::string proxy_password;
};

// libcurl only makes the connection (name, proxy, TLS); the scheme tells it whether to use TLS.
std::string CurlUrl(const std::string& address) {
  const size_t scheme_end = address.find("://");
  if (scheme_end == std::string::npos) return "https://" + address;
  const bool plain = address.starts_with("tcp:") || address.starts_with("ws:");
  return (plain ? "http" : "https") + address.substr(scheme_end);
}

// One connection. Abort may come from any thread and ends whatever it waits for.
class Line {
 public:
  ~Line() {
    curl_multi_remove_handle(multi_, easy_);
    curl_easy_cleanup(easy_);
    curl_multi_cleanup(multi_);
  }

  void Abort() {
    aborted_ = true;
    curl_multi_wakeup(multi_);
  }
  bool aborted() const { return aborted_; }

  CURLcode Open(const std::string& address, const Target& target, const std::string& channel) {
    if (channel.find_first_of("\r\n") != std::string::npos) return CURLE_BAD_FUNCTION_ARGUMENT;
    Configure(address, target);
    if (const CURLcode result = Establish(); result != CURLE_OK) return result;
    const std::string request = channel + "\n";
    size_t sent = 0;
    curl_easy_send(easy_, request.data(), request.size(), &sent);
    if (sent != request.size()) return CURLE_SEND_ERROR;
    const auto deadline = Clock::now() + std::chrono::seconds(kConnectSeconds);
    return Read(deadline) == "ok" ? CURLE_OK : CURLE_WEIRD_SERVER_REPLY;
  }

  // The next line; none when the connection has ended.
  std::optional<std::string> Read(
      std::chrono::steady_clock::time_point deadline = Clock::time_point::max()) {
    while (!aborted_ && received_.size() < kLongestMessage && Clock::now() < deadline) {
      if (const size_t end = received_.find('\n'); end != std::string::npos) {
        std::string line = received_.substr(0, end);
        received_.erase(0, end + 1);
        return line;
      }
      if (!Receive()) break;
    }
    return std::nullopt;
  }

 private:
  using Clock = std::chrono::steady_clock;

  void Configure(const std::string& address, const Target& target) {
    curl_easy_setopt(easy_, CURLOPT_URL, CurlUrl(address).c_str());
    curl_easy_setopt(easy_, CURLOPT_CONNECT_ONLY, 1L);
    curl_easy_setopt(easy_, CURLOPT_SSL_ENABLE_ALPN, 0L);
    curl_easy_setopt(easy_, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(easy_, CURLOPT_CONNECTTIMEOUT, kConnectSeconds);
    curl_easy_setopt(easy_, CURLOPT_TCP_KEEPALIVE, 1L);
    curl_easy_setopt(easy_, CURLOPT_TCP_KEEPIDLE, kKeepAliveSeconds);
    curl_easy_setopt(easy_, CURLOPT_TCP_KEEPINTVL, kKeepAliveSeconds);
    curl_easy_setopt(easy_, CURLOPT_PROXY, target.proxy_uri.c_str());
    curl_easy_setopt(easy_, CURLOPT_HTTPPROXYTUNNEL, 1L);
    if (target.proxy_user.empty()) return;
    curl_easy_setopt(easy_, CURLOPT_PROXYAUTH, CURLAUTH_ANY);
    curl_easy_setopt(easy_, CURLOPT_PROXYUSERNAME, target.proxy_user.c_str());
    curl_easy_setopt(easy_, CURLOPT_PROXYPASSWORD, target.proxy_password.c_str());
  }

  CURLcode Establish() {
    if (curl_multi_add_handle(multi_, easy_) != CURLM_OK) return CURLE_FAILED_INIT;
    for (int count = 0; !aborted_;) {
      if (curl_multi_perform(multi_, &count) != CURLM_OK) return CURLE_FAILED_INIT;
      if (const CURLMsg* done = curl_multi_info_read(multi_, &count)) return done->data.result;
      curl_multi_poll(multi_, nullptr, 0, kWaitMilliseconds, nullptr);
    }
    return CURLE_ABORTED_BY_CALLBACK;
  }

  // Takes what has arrived, or waits a while for more. False when the connection has ended.
  bool Receive() {
    char bytes[CURL_MAX_WRITE_SIZE];
    size_t count = 0;
    const CURLcode result = curl_easy_recv(easy_, bytes, sizeof bytes, &count);
    if (result != CURLE_AGAIN) {
      received_.append(bytes, count);
      return result == CURLE_OK && count > 0;
    }
    curl_waitfd readable = {CURL_SOCKET_BAD, CURL_WAIT_POLLIN, 0};
    return curl_easy_getinfo(easy_, CURLINFO_ACTIVESOCKET, &readable.fd) == CURLE_OK &&
           curl_multi_poll(multi_, &readable, 1, kWaitMilliseconds, nullptr) == CURLM_OK;
  }

  CURL* const easy_ = curl_easy_init();
  CURLM* const multi_ = curl_multi_init();
  std::atomic<bool> aborted_ = false;
  std::string received_;
};

void Listen(Line& line, const Target& target) {
  IPushCallback& callback = *target.callback;
  const CURLcode opened = line.Open(callback.GetPushServer(), target, callback.GetChannel());
  if (line.aborted()) return;
  if (opened != CURLE_OK) return callback.Error(opened);
  callback.Connected();
  while (const auto message = line.Read()) callback.MessageReceived(message->c_str());
  if (!line.aborted()) callback.Disconnected();
}

// The thread shares ownership, because a callback may release the client.
class PushClient final : public IPush {
 public:
  static IPush* Make() {
    const auto client = std::make_shared<PushClient>();
    client->self_ = client;
    return client.get();
  }

  void Release() override {
    const std::shared_ptr<PushClient> self = std::move(self_);
    std::unique_lock lock(mutex_);
    released_ = true;
    Replace(std::nullopt);
    lock.unlock();
    if (!thread_.joinable()) return;
    OnOwnThread() ? thread_.detach() : thread_.join();
  }

  int Connect(IPushCallback* callback, const char* proxy_uri, const char* proxy_user,
              const char* proxy_password) override {
    const auto text = [](const char* given) { return given != nullptr ? given : ""; };
    const std::lock_guard lock(mutex_);
    if (callback == nullptr || released_) return 1;
    Replace(Target{callback, text(proxy_uri), text(proxy_user), text(proxy_password)});
    if (!thread_.joinable()) thread_ = std::thread(&PushClient::Run, self_);
    return 0;
  }

  void Disconnect() override {
    std::unique_lock lock(mutex_);
    Replace(std::nullopt);
    if (OnOwnThread()) return;
    // A callback that is still running may ask for a new connection.
    changed_.wait(lock, [this] {
      if (line_ || next_) Replace(std::nullopt, /*notify=*/false);
      return !line_;
    });
  }

 private:
  bool OnOwnThread() const { return thread_.get_id() == std::this_thread::get_id(); }

  void Replace(std::optional<Target> target, bool notify = true) {
    next_ = std::move(target);
    if (line_) line_->Abort();
    if (notify) changed_.notify_all();
  }

  void Run() {
    std::unique_lock lock(mutex_);
    while (true) {
      changed_.wait(lock, [this] { return released_ || next_; });
      if (released_) return;
      const Target target = *std::exchange(next_, std::nullopt);
      Line& line = line_.emplace();
      lock.unlock();
      Listen(line, target);
      lock.lock();
      line_.reset();
      changed_.notify_all();
    }
  }

  std::shared_ptr<PushClient> self_;
  std::mutex mutex_;
  std::condition_variable changed_;
  std::optional<Target> next_;
  std::optional<Line> line_;
  bool released_ = false;
  std::thread thread_;
};

}  // namespace

void GetPushPP(IPush** out) { *out = PushClient::Make(); }
