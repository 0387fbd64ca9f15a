#include "service/locks/lock_api.h"

#include "common/control/result_codes.h"
#include "common/crypto.h"
#include "common/http/backoff.h"
#include "common/http/curl_logger.h"
#include "common/json_of.h"
#include "common/log.h"
#include "common/path.h"
#include "service/settings.h"

namespace {

constexpr int kListAttempts = 5;
constexpr std::chrono::seconds kPauseBetweenListAttempts{3};
// Requests and answers are short, and a command or an unmount waits for them.
constexpr long kSecondsToAnswer = 20;

}  // namespace

LockProxy LockApi::GetProxy() const {
  const std::lock_guard lock(mutex_);
  return proxy_;
}

void LockApi::SetProxy(LockProxy proxy) {
  const std::lock_guard lock(mutex_);
  proxy_ = std::move(proxy);
}

int LockApi::LockUnlock(const LockRequest& request) {
  // The two names are the lock service's, crossed as they are.
  JsonObject body = JsonOf({{"op", request.op},
                            {"device_guid", request.device_guid},
                            {"drive_id", request.drive_id},
                            {"file_id", request.server_path},
                            {"file_path", request.item_id}});
  if (request.op == "file_unlock") body.Insert("force", request.force);
  const auto text = PostChange(std::move(body));
  if (!text) {
    TS_LOG(ERROR, kLogService, "Failed to request %s", request.op.c_str());
    return ret_code::kNoAnswer;
  }
  const JsonObject reply = JsonObject::Parse(*text).value_or(JsonObject());
  const auto code = reply.Find("AERROR");
  if (!code || !code->IsNumber()) {
    TS_LOG(ERROR, kLogService, "Exception occurred parsing result of %s", request.op.c_str());
    return ret_code::kBadArgument;
  }
  const int result = *code;
  if (result != ret_code::kSuccess) {
    TS_LOG(ERROR, kLogService, "Failed to %s for %s", request.op.c_str(),
           request.server_path.c_str());
  }
  return result;
}

bool LockApi::UnlockDrive(const std::string& device_guid, int drive_id) {
  return PostChange(
             JsonOf({{"op", "drive_unlock"}, {"device_guid", device_guid}, {"drive_id", drive_id}}))
      .has_value();
}

std::optional<std::string> LockApi::GetLockedFileListFromServer(int drive_id) {
  const JsonObject body = JsonOf({{"op", "file_lock_list"}, {"drive_id", drive_id}});
  for (int left = kListAttempts - 1;; --left) {
    TS_LOG(DEBUG, kLogService, "ApplyLockedFileList : remained try count %d", left);
    if (auto list = APIRequest("GET", body)) return list;
    if (left == 0 || cancelled_.WaitFor(RetryPause(kPauseBetweenListAttempts))) return std::nullopt;
  }
}

bool LockApi::IsEcho(const JsonObject& notice) {
  const std::lock_guard lock(mutex_);
  return pending_request_ids_.erase(notice.TextAt("client_data/request_id")) != 0;
}

std::optional<std::string> LockApi::PostChange(JsonObject body) {
  const std::string id = NewUUID();
  body.Insert("client_data", JsonOf({{"request_id", id}}));
  std::unique_lock lock(mutex_);
  pending_request_ids_.insert(id);  // The echo may be here before the reply.
  lock.unlock();
  auto reply = APIRequest("POST", body);
  lock.lock();
  // If the change was made all the same, its echo is now the only news of it.
  if (!reply) pending_request_ids_.erase(id);
  return reply;
}

std::optional<std::string> LockApi::APIRequest(const char* method, const JsonObject& body) {
  const LockProxy proxy = GetProxy();
  CURLLogger request;
  request.SetSSLDefaults();
  request.SetServerURL(JoinPath(GetApiServer(), "api/v1/filelock/"));
  request.SetRequest(method);
  request.AddHeader("Authorization", "token " + token_);
  request.AddHeader("Content-Type", "application/json");
  request.SetProxy({ProxyKind::kHttpTunnel, proxy.uri, 0, proxy.user, proxy.password});
  request.SetOperationTimeout(kSecondsToAnswer);
  request.SetAbort([this] { return cancelled_.IsStopped(); });
  TS_LOG(DEBUG, kLogService, "TFLS APIRequest %s proxy=%s", method,
         proxy.uri.empty() ? "none" : "set");
  const _CURLRTN response = request.PerformPost(body.ToText());  // A GET has a body too.
  if (!response.Succeeded()) return std::nullopt;
  return std::string(response.Body());
}
