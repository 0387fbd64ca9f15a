#include "connectors/tests/fake/service.h"

#include <iostream>
#include <string_view>

#include "connectors/tests/fake/endpoints_file.h"

namespace fake {
namespace {

constexpr size_t kRecordedBodyBytes = 64 * 1024;
constexpr std::string_view kMarkerStart = "2!+/=";

bool Matches(std::string_view pattern, std::string_view path, std::vector<std::string>& args) {
  const size_t literal = std::min(pattern.find('{'), pattern.size());
  if (!path.starts_with(pattern.substr(0, literal))) return false;
  path.remove_prefix(literal);
  pattern.remove_prefix(literal);
  if (pattern.empty()) return path.empty();
  const bool any_text = pattern.starts_with("{*}");
  pattern.remove_prefix(pattern.find('}') + 1);
  const size_t longest = any_text ? path.size() : std::min(path.find('/'), path.size());
  for (size_t length = any_text ? 0 : 1; length <= longest; ++length) {
    if (!Matches(pattern, path.substr(length), args)) continue;
    args.insert(args.begin(), Decode(std::string(path.substr(0, length))));
    return true;
  }
  return false;
}

RecordedRequest Record(Request& request) {
  std::string body = std::exchange(request.body, {});
  RecordedRequest record = {request, body.size()};
  record.body = body.substr(0, kRecordedBodyBytes);
  request.body = std::move(body);
  return record;
}

// The client did something that the module has no answer for: say so where the test's output shows.
Response Complain(const Request& request, int status, const std::string& what) {
  std::cerr << "fake: " << request.method << " " << request.path << ": " << what << "\n";
  return {status, {}, what};
}

}  // namespace

Service::Service(std::vector<std::string> endpoint_keys, std::string root_id, Tree::Names names)
    : endpoint_keys_(std::move(endpoint_keys)), tree_(std::move(root_id), names) {
  tree_.OnChange([this] { Signal(HttpServer::kAskAgain); });
}

Service::~Service() { Stop(); }

void Service::Start() {
  const auto lock = tree_.Lock();
  if (server_) return;
  server_ = std::make_unique<HttpServer>(port_, std::bind_front(&Service::Respond, this));
  port_ = server_->port();
  for (const std::string& key : endpoint_keys_) PublishEndpoint(key, url());
}

void Service::Stop() {
  auto lock = tree_.Lock();
  const std::unique_ptr<HttpServer> server = std::move(server_);
  lock.unlock();  // its thread may be waiting for the lock
}

void Service::Route(std::string method, std::string pattern, Handler handler) {
  OpenRoute(std::move(method), std::move(pattern),
            [this, handler = std::move(handler)](const Request& request) {
              return IsAuthorized(request) ? handler(request) : Unauthorized();
            });
}

void Service::OpenRoute(std::string method, std::string pattern, Handler handler) {
  const auto lock = tree_.Lock();
  routes_.push_back({std::move(method), std::move(pattern), std::move(handler)});
}

std::string Service::access_token() const {
  const auto lock = tree_.Lock();
  return "token-" + std::to_string(token_number_);
}

std::string Service::refresh_token() const {
  const auto lock = tree_.Lock();
  return "refresh-" + std::to_string(token_number_);
}

void Service::ExpireToken() {
  const auto lock = tree_.Lock();
  ++token_number_;
}

std::string Service::SignInText() const {
  return ToText(Object({{"args", Object({{"client_id", "client-1"}})},
                        {"results", Object({{"access_token", access_token()},
                                            {"refresh_token", refresh_token()},
                                            {"token_type", "Bearer"},
                                            {"expires_in", "3600"},
                                            {"client_id", "client-1"}})}}));
}

void Service::Script(Match match, Fault fault) {
  const auto lock = tree_.Lock();
  script_.emplace_back(std::move(match), std::move(fault));
}

void Service::ClearScript() {
  const auto lock = tree_.Lock();
  script_.clear();
}

void Service::SetPageSize(size_t entries) {
  const auto lock = tree_.Lock();
  page_size_ = entries;
}

std::vector<RecordedRequest> Service::Requests(const std::string& method,
                                               const std::string& path_piece) const {
  const auto lock = tree_.Lock();
  const Match match = {method, path_piece};
  std::vector<RecordedRequest> found;
  std::ranges::copy_if(requests_, std::back_inserter(found),
                       [&](const Request& request) { return match.Fits(request); });
  return found;
}

size_t Service::Count(const std::string& method, const std::string& path_piece) const {
  return Requests(method, path_piece).size();
}

void Service::ForgetRequests() {
  const auto lock = tree_.Lock();
  requests_.clear();
}

int Service::PendingLongPolls() const {
  const auto lock = tree_.Lock();
  return server_ ? server_->pending_count() : 0;
}

void Service::EndLongPolls() { Signal(HttpServer::kWaitedEnough); }

void Service::DropLongPolls() { Signal(HttpServer::kDropPending); }

bool Service::IsAuthorized(const Request& request) const {
  const std::string header = request.Header("Authorization");
  return header.substr(header.rfind(' ') + 1) == access_token();
}

Response Service::Unauthorized() const {
  return Response::Json(Object({{"error", "invalid_token"}}), 401);
}

size_t Service::OffsetOf(const std::string& marker) {
  if (marker.empty()) return 0;
  if (!marker.starts_with(kMarkerStart)) throw Response{400, {}, "not a marker: " + marker};
  return std::stoul(marker.substr(kMarkerStart.size()));
}

std::string Service::MarkerOf(size_t offset) {
  return std::string(kMarkerStart) + std::to_string(offset);
}

Response Service::Respond(HttpServer::Exchange& exchange) {
  const auto lock = tree_.Lock();
  Request& request = exchange.request;
  Fault& fault = exchange.fault;
  std::optional<RecordedRequest> record;
  if (!exchange.repeated) {
    record = Record(request);
    fault = NextFault(request);
    if (fault.before) fault.before(request);
  }
  Response response = fault.instead ? *fault.instead : Dispatch(request);
  if (fault.after && !response.pending) fault.after(response);
  if (record) {
    record->status = response.pending ? 0 : response.status;
    requests_.push_back(std::move(*record));
  }
  return response;
}

Fault Service::NextFault(const Request& request) {
  for (auto entry = script_.begin(); entry != script_.end(); ++entry) {
    Match& match = entry->first;
    if (!match.Fits(request) || match.skip-- > 0) continue;
    Fault fault = entry->second;
    if (--match.times == 0) script_.erase(entry);
    return fault;
  }
  return {};
}

Response Service::Dispatch(Request& request) {
  for (const RouteEntry& route : routes_) {
    request.args.clear();
    if (!route.method.empty() && route.method != request.method) continue;
    if (!Matches(route.pattern, request.path, request.args)) continue;
    try {
      return route.handler(request);
    } catch (const Response& refusal) {
      return refusal;
    } catch (const std::exception& error) {
      return Complain(request, 400, error.what());
    }
  }
  return Complain(request, 501, "no such route");
}

void Service::Signal(HttpServer::Poke poke) {
  const auto lock = tree_.Lock();
  if (server_) server_->Signal(poke);
}

}  // namespace fake
