// The service copies in the background: its 202 only says that it has begun.
#include "common/log.h"
#include "connectors/azure/answers.h"
#include "connectors/azure/blob.h"

namespace AZUREBLOB {
namespace {

constexpr std::chrono::seconds kCopyPatience{120};
constexpr std::chrono::seconds kPollPause{1};
constexpr char kSuccess[] = "success";
constexpr char kFailed[] = "failed";
constexpr char kAborted[] = "aborted";

bool HasEnded(const std::string& status) {
  return status == kSuccess || status == kFailed || status == kAborted;
}

}  // namespace

// What has the new name stays.
AERROR AzureBlob::CopyFile(const std::string& from, const std::string& to) {
  if (TakesConditions()) return Copy(from, to, /*must_be_new=*/true);
  _CURLRTN source, target;
  const AERROR taken = Ask("Move", {"HEAD", to}, &target);
  if (taken == AERROR::FILE_NOT_FOUND) return Copy(from, to);
  if (taken != AERROR::SUCCESS) return taken;
  const AERROR found = Ask("Move", {"HEAD", from}, &source);
  if (found != AERROR::SUCCESS) return found;
  if (source.Header("ETag") != target.Header("ETag")) return AERROR::ALREADY_EXISTS;
  // The new name is another spelling of the old one. What may pass for a copy is the file itself.
  TS_LOG(WARNING, kLogProtocol,
         "%s case-only rename is not supported (same file on server) src [%s] dst [%s]", "Move",
         from.c_str(), to.c_str());
  return AERROR::ACCESS_DENIED;  // "Not supported" would have programs copy it, onto itself.
}

// With the size. Empty for a copy that is still being made: it has its source's already.
std::string AzureBlob::ChecksumOf(const std::string& path) {
  _CURLRTN answer;
  if (Ask("Move", {"HEAD", path}, &answer) != AERROR::SUCCESS) return {};
  const std::string copy = answer.Header("x-ms-copy-status"), md5 = answer.Header("Content-MD5");
  const bool is_whole = copy.empty() || copy == kSuccess;
  return is_whole && !md5.empty() ? answer.Header("Content-Length") + " " + md5 : "";
}

AERROR AzureBlob::Copy(const std::string& from, const std::string& to, bool must_be_new) {
  Request put = {"PUT", to, {}, {{"x-ms-copy-source", UrlOf(from)}}};
  if (must_be_new) put.headers.emplace("If-None-Match", "*");
  _CURLRTN answer;
  const AERROR started = Ask("Move", put, &answer);
  if (SaysNameIsTaken(answer)) return AERROR::ALREADY_EXISTS;
  if (started != AERROR::SUCCESS) return started;
  std::string status = answer.Header("x-ms-copy-status");
  if (!HasEnded(status)) status = AwaitCopy(to, answer.Header("x-ms-copy-id"));
  if (status == kSuccess) return AERROR::SUCCESS;
  TS_LOG(ERROR, kLogProtocol, "Move: the copy of [%s] is [%s]", from.c_str(), status.c_str());
  // The file system would take the stump for a finished move.
  if (HasEnded(status) && Ask("Delete", {"DELETE", to}) != AERROR::SUCCESS) {
    TS_LOG(ERROR, kLogProtocol, "Move rollback failed, copy remains [%s]", to.c_str());
  }
  return AERROR::FAILED;
}

// Gives the copy's last known status, after aborting one that takes too long.
std::string AzureBlob::AwaitCopy(const std::string& to, const std::string& copy_id) {
  const auto deadline = std::chrono::steady_clock::now() + RetryPause(kCopyPatience);
  do {
    if (const std::string status = CopyStatus(to, copy_id); HasEnded(status)) return status;
  } while (WaitBeforeRetry(kPollPause) && std::chrono::steady_clock::now() < deadline);
  const Request abort = {
      "PUT", to, {{"comp", "copy"}, {"copyid", copy_id}}, {{"x-ms-copy-action", "abort"}}};
  // The abort is refused when the copy has ended in the last moment.
  return Ask("Move", abort) == AERROR::SUCCESS ? kAborted : CopyStatus(to, copy_id);
}

// Empty when it cannot be had, or when what lies at the target is no longer that copy.
std::string AzureBlob::CopyStatus(const std::string& to, const std::string& copy_id) {
  _CURLRTN answer;
  const bool ours = Ask("Move", {"HEAD", to}, &answer) == AERROR::SUCCESS &&
                    answer.Header("x-ms-copy-id") == copy_id;
  return ours ? answer.Header("x-ms-copy-status") : std::string();
}

}  // namespace AZUREBLOB
