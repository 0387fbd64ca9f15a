// Renaming, moving, making, deleting and publishing items.
#include "common/folder_content.h"
#include "common/log.h"
#include "common/path.h"
#include "connectors/yandex/yandex.h"

namespace YANDEX {
namespace {
constexpr std::chrono::seconds kLongestOperation{600};
}

AERROR Yandex::Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !folder || !record) return AERROR::INVALID_PARAMETER;
  return MovePath("Rename", id, JoinPath(ParentPath(id), record->name), record);
}

AERROR Yandex::Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !folder || !record) return AERROR::ACCESS_VIOLATION;
  return MovePath("Move", id, JoinPath(folder, record->name), record);
}

AERROR Yandex::MovePath(const char* name, const std::string& from, const std::string& to,
                        _FS_FILE_V2* record) {
  constexpr char kStep[] = "AfterPathMove";
  const AERROR result = Ask(name, Resources("POST", "/move", {{"from", from}, {"path", to}}),
                            OnceFinished(kStep), {{http::kNotFound, AERROR::FILE_NOT_FOUND}});
  if (result == AERROR::SUCCESS && Refill(to, record) != AERROR::SUCCESS) {
    TS_LOG(WARNING, kLogProtocol, "%s >> moved, but GetFileInfo on the new path failed", kStep);
  }
  return result;
}

// The handlers of a request that the service may carry out in the background.
StatusHandlers Yandex::OnceFinished(const char* name) {
  const auto handler = [this, name](_CURLRTN& answer) {
    if (answer.status != http::kAccepted) return AERROR::SUCCESS;
    const std::string operation = ErrorTextAt(answer, "href");
    if (!operation.empty()) return WaitOperation(operation);
    TS_LOG(ERROR, kLogProtocol, "%s >> 202 without operation href", name);
    return AERROR::FAILED;
  };
  return {{http::k2xx, handler}};
}

AERROR Yandex::WaitOperation(const std::string& url) {
  constexpr char kName[] = "WaitOperation";
  std::string status;
  const auto read = [&](const JsonObject& operation) {
    status = operation.GetObject("status");
    if (status != "failed") return AERROR::SUCCESS;
    TS_LOG(ERROR, kLogProtocol, "%s >> move operation failed", kName);
    return AERROR::FAILED;
  };
  const auto ask = [&](CURLImpl& curl) { return Call(curl, "GET", url); };
  const AERROR result = Poll(kLongestOperation, [&] {
    const AERROR asked = Ask(kName, ask, OnJson(read));
    return asked == AERROR::SUCCESS && status != "success" ? AERROR::PENDING : asked;
  });
  if (result != AERROR::PENDING) return result;
  TS_LOG(ERROR, kLogProtocol, "%s >> move operation still \"%s\" after %llds", kName,
         status.c_str(), static_cast<long long>(kLongestOperation.count()));
  return AERROR::TIMEDOUT;
}

AERROR Yandex::CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!parent || !record) return AERROR::ACCESS_VIOLATION;
  const std::string path = JoinPath(parent, record->name);
  const AERROR result =
      Ask("CreateDirectory", Resources("PUT", "", {{"path", path}}), OrCannotMake({}));
  return result == AERROR::SUCCESS ? Refill(path, record) : result;
}

AERROR Yandex::Delete(_FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!record) return AERROR::ACCESS_VIOLATION;
  if (record->attr & kAttrFolder && !GoesWithContent(*record)) {
    // The service deletes it with all that is in it, also with what has come a moment ago.
    const auto read = [](const JsonObject& folder) {
      return folder.NumberAt("_embedded/total") > 0 ? AERROR::DIR_NOT_EMPTY : AERROR::SUCCESS;
    };
    const AERROR refusal =
        Ask(__func__, Resources("GET", "", {{"path", record->id}, {"limit", "1"}}), OnJson(read),
            {{http::kNotFound, AERROR::FILE_NOT_FOUND}});
    if (refusal != AERROR::SUCCESS) return refusal;
  }
  return Ask(__func__, Resources("DELETE", "", {{"path", record->id}}), OnceFinished(__func__));
}

AERROR Yandex::GetShareableLink(_FS_FILE_V2* record, std::string& link) {
  if (!record) return AERROR::ACCESS_VIOLATION;
  std::string published;
  const AERROR result =
      Ask(__func__, Resources("PUT", "/publish", {{"path", record->id}}),
          OnJson([&](const JsonObject& answer) { published = answer.GetObject("href"); }));
  if (result != AERROR::SUCCESS) return AERROR::FAILED;
  return Ask(
      __func__, [&](CURLImpl& curl) { return Call(curl, "GET", published); },
      OnJson([&](const JsonObject& item) { link = item.GetObject("public_url"); }),
      NoTokenRenewal());
}

}  // namespace YANDEX
