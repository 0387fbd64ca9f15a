#include <cstdlib>

#include "common/guarded.h"
#include "common/masking.h"
#include "common/servers.h"
#include "signin/log_tag.h"
#include "signin/oauth2.h"
#include "signin/redirect_listener.h"
#include "signin/waiter.h"
#include "widgets/ovui_curl.h"

using Clock = std::chrono::steady_clock;

namespace {

constexpr std::chrono::seconds kRenewBeforeEnd{60};

}  // namespace

bool OAuth2Impl::DoAuth(IAuthCallback_V2* callback, bool show) {
  if (HasStarted()) return false;
  record_.results.clear();
  if (!PrepareHttpServer("http")) return false;
  const std::string address = GetFullURL();

  const QPointer page = GetBrowserObject(callback);
  StartWaiting(callback, [this] { return FinishFlow(); });
  if (show) page->OpenURL("");
  if (page) page->OpenURLOnShell(address.c_str());
  return true;
}

bool OAuth2Impl::PrepareHttpServer(const std::string& scheme) {
  RunGuarded(kLogAuth, "PrepareHttpServer", [&] { listener_ = RedirectListener::Bind(); });
  if (!listener_) return false;
  record_.args.try_emplace("redirect_uri",
                           scheme + "://localhost:" + std::to_string(listener_->port()));
  listener_->Serve(WithParameters(GetServerUrl() + "/auth_completed/"), [this](Parameters brought) {
    std::lock_guard lock(mutex_);
    if (record_.results.empty()) record_.results = std::move(brought);
  });
  return true;
}

Waiter* OAuth2Impl::GetBrowserObject(IAuthCallback_V2* callback) {
  const WId window = callback ? callback->GetParent() : 0;
  auto* page = new Waiter(window ? QWidget::find(window) : nullptr);
  for (const auto& [name, value] : record_.params) page->SetParam(name.c_str(), value.c_str());
  wait_ = page->wait();
  return page;
}

void OAuth2Impl::StartWaiting(IAuthCallback_V2* callback, std::function<AERROR()> flow) {
  cancelled_ = false;
  running_ = true;
  waiting_thread_ = std::thread([this, callback, flow = std::move(flow)] {
    AERROR result = AERROR::AUTH_FAILED;
    RunGuarded(kLogAuth, "DoAuth", [&] { result = flow(); });
    running_ = false;
    if (callback) callback->AuthComplete(result);
  });
}

void OAuth2Impl::WaitForBrowser() { wait_->Wait(_IsDone, static_cast<IOAuth2_V3*>(this)); }

bool OAuth2Impl::IsTokenReceived() {
  std::lock_guard lock(mutex_);
  return !record_.results.empty() || cancelled_;
}

AERROR OAuth2Impl::FinishFlow() {
  WaitForBrowser();
  listener_.reset();  // From here on nobody else writes the results.
  const bool signed_in = !cancelled_ && record_.results.contains(CodeName()) &&
                         GetAccessToken() == AERROR::SUCCESS &&
                         record_.results.contains("access_token");
  return signed_in ? AERROR::SUCCESS : AERROR::AUTH_FAILED;
}

void OAuth2Impl::CancelAuth() {
  if (running_) {
    wait_->Reject();
    cancelled_ = true;
    OnCancel();
  }
  if (waiting_thread_.joinable() && waiting_thread_.get_id() != std::this_thread::get_id())
    waiting_thread_.join();
}

void OAuth2Impl::Release() {
  CancelAuth();
  if (wait_) wait_->DeleteOrphan();
  delete this;
}

void OAuth2Impl::EndOnCancel(CURLImpl& request) const {
  request.SetAbort([this] { return cancelled_.load(); });
}

void OAuth2Impl::CopyResults(std::initializer_list<const char*> names, JsonObject& body) const {
  for (const char* name : names) {
    if (record_.results.contains(name)) body.Insert(name, record_.results.at(name));
  }
}

std::optional<JsonObject> OAuth2Impl::PostForTokens(CURLImpl& request, const char* purpose,
                                                    const JsonObject& body) {
  const std::string address = Address("token", "token");
  TS_LOG(DEBUG, kLogAuth, "%s: %s", purpose, MaskUrl(address).c_str());
  ApplyProxy(request);
  request.SetServerURL(address);
  request.SetRequest("POST");  // Also after a redirect.
  request.AddHeader("Content-Type", OAuthRecord::kContentType);
  const _CURLRTN reply = request.PerformPost(body.ToText());
  if (reply.Succeeded()) return JsonObject::Parse(reply.Body());
  if (reply.code == CURLE_OK) {
    TS_LOG(MESSAGE, kLogAuth, "Token refresh failed : %s",
           reply.Body().empty() ? "No return message" : MaskBody(reply.Body()).c_str());
  }
  return std::nullopt;
}

AERROR OAuth2Impl::GetAccessToken() {
  JsonObject body;
  OAuthRecord::InsertAll(body, record_.args);
  CopyResults({"code", "client_id", "hostname"}, body);
  body.Insert("grant_type", "authorization_code");

  OVUICurl request;
  EndOnCancel(request);
  token_time_ = Clock::now();
  const auto reply = PostForTokens(request, "GetAccessToken", body);
  if (!reply) return AERROR::AUTH_FAILED;

  std::lock_guard lock(mutex_);
  record_.results.clear();
  if (!record_.TakeTokens(*reply)) return AERROR::AUTH_FAILED;
  for (const char* name : {"client_id", "locationid"}) {
    if (reply->Find(name)) record_.results[name] = reply->TextAt(name);
  }
  return AERROR::SUCCESS;
}

AERROR OAuth2Impl::RefreshAccessToken() {
  std::optional<JsonObject> body = record_.RenewalRequest();
  if (!body) return AERROR::FAILED;
  CopyResults({"client_id", "hostname"}, *body);

  OVUICurl request;
  for (const auto& [name, value] : record_.headers) request.AddHeader(name, value);
  const Clock::time_point sent = Clock::now();
  const auto reply = PostForTokens(request, "RefreshAccessToken", *body);
  if (!reply || !record_.TakeTokens(*reply)) return AERROR::AUTH_FAILED;
  token_time_ = sent;
  return AERROR::SUCCESS;
}

bool OAuth2Impl::RefreshAuth() {
  // Held across the request: a refresh token may be good only once.
  std::lock_guard lock(mutex_);
  return RefreshAccessToken() == AERROR::SUCCESS;
}

bool OAuth2Impl::AutoRefreshAuth() {
  std::lock_guard lock(mutex_);
  const auto expiry = record_.results.find("expires_in");
  if (expiry == record_.results.end()) return true;
  const std::chrono::seconds life(std::strtoll(expiry->second.c_str(), nullptr, 10));
  const auto age = std::chrono::floor<std::chrono::seconds>(Clock::now() - token_time_);
  if (life.count() <= 0 || age <= life - kRenewBeforeEnd) return true;
  return RefreshAccessToken() == AERROR::SUCCESS;
}
