#include "connectors/common/path_service.h"

#include <algorithm>

#include "common/log.h"
#include "common/text.h"
#include "connectors/common/forms.h"

namespace {
constexpr char kJson[] = "application/json";
constexpr std::chrono::seconds kLongSilence{5};
}  // namespace

std::string PathService::OptionForm() {
  return forms::Form().Add(forms::Bandwidth()).Add(forms::ConnectionTimeout()).Text();
}

AERROR PathService::GetRootID(char* buf, int* len) {
  return len && !signed_in() ? AERROR::FS_NEED_AUTHORIZE : OAuthService::GetRootID(buf, len);
}

AERROR PathService::FetchAccount(Account& account, bool first) {
  if (!first) return AERROR::SUCCESS;
  return Ask(
      "Process", [&](CURLImpl& curl) { return Call(curl, "GET", AccountUrl()); },
      OnJson([&](const JsonObject& answer) { ReadAccount(answer, account); }), NoTokenRenewal());
}

AERROR PathService::Read(const char* id, long long offset, long long length,
                         std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) {
  const ExplainRefusals explain(msg);
  TS_LOG(DEBUG, kLogProtocol, "%s id [%s] offet [%lld] length [%lld]", __func__, OrEmpty(id),
         offset, length);
  if (!id || !sink) return AERROR::ACCESS_VIOLATION;
  RangedRead read(offset, length, handle, sink);
  Link link;
  const auto closed = [&] { return handle && !handle->IsOpened(); };
  if (const AERROR found = FindDownload(id, closed, &link)) return read.Result(found);

  bool is_refused = false;
  const auto refused = [&](const _CURLRTN&) {
    is_refused = true;
    return AERROR::FAILED;
  };
  std::chrono::nanoseconds silence{0};
  const auto fetch = [&](CURLImpl& curl) {
    curl.SetURL(link.url);
    curl.KeepOutOfLog();
    curl.SetRequest(link.method);
    curl.AddHeader("Content-Type", kJson);
    Sign(curl);
    const auto begun = TransferProgress::Clock::now();  // Given up before that, it tells no time.
    _CURLRTN answer = Download(curl, read);
    silence = TransferProgress::Clock::now() - std::max(begun, curl.progress().last_moved);
    return answer;
  };
  const AERROR result = Ask("Read", fetch, {{http::k4xx, refused}});
  const AERROR outcome = read.ResultOrReadFailed(result);
  // The host gives up a read for which no byte comes, long before the request itself would end.
  const bool is_given_up = outcome == AERROR::READ_CANCELED && silence >= RetryPause(kLongSilence);
  const bool has_failed =
      is_given_up || outcome == AERROR::FILE_READ_FAILED || outcome == AERROR::TIMEDOUT;
  const bool is_taken = read.context().sink_error() == AERROR::SUCCESS;
  if (has_failed && is_taken && !is_refused) OnServerFailed(link);
  return outcome;
}

AERROR PathService::Ask(const char* name, const RequestBuilder& builder,
                        const StatusHandlers& class_handlers, StatusHandlers exact_handlers) {
  return Query<BusyBackoff>(name, builder, class_handlers, std::move(exact_handlers),
                            {{CURLE_WRITE_ERROR, AERROR::READ_CANCELED}});
}

_CURLRTN PathService::Call(CURLImpl& curl, const char* method, std::string url,
                           const Arguments& arguments) const {
  for (const auto& [name, value] : arguments) curl.AddQuery(name, value);
  AddJsonHeaders(curl);
  const std::string_view verb = method;
  if (verb == "POST" || verb == "PUT") curl.AddHeader("Content-Length", 0);
  return Perform(curl, method, std::move(url));
}

_CURLRTN PathService::SendFile(CURLImpl& curl, _UPLOADCTX& file) const {
  Sign(curl);
  return Send(curl, file);
}

AERROR PathService::Refill(const std::string& path, _FS_FILE_V2* record) {
  const AERROR result = GetFileInfo(path.c_str(), record, nullptr);
  if (result != AERROR::SUCCESS) record->id = path;
  return result == AERROR::FILE_NOT_FOUND ? AERROR::FAILED : result;
}

void PathService::AddJsonHeaders(CURLImpl& curl) {
  curl.AddHeader("Accept", kJson);
  curl.AddHeader("Content-Type", kJson);
}
