#include "service/child/request_table.h"

#include <string_view>

#include "common/guarded.h"
#include "common/json_of.h"
#include "common/log_settings.h"
#include "service/child/mounter.h"

namespace {

template <class Result>
struct Handler {
  std::string_view word;
  Result (*handle)(CMounter& mounter, const JsonObject& request);
};

// A member of the request's "data"; throws when there is no "data".
JsonObject Argument(const JsonObject& request, const char* name) {
  const JsonObject data = request.GetObject("data");
  return data[name];
}

AERROR SetLogLevel(CMounter& mounter, const JsonObject& request) {
  const LOGLEVEL level = StringToLogLevel(std::string(Argument(request, "level")));
  if (ILog* log = ModuleLogger()) log->SetLevel(level);
  return mounter.SetLogLevel(level);
}

// In the lock requests "file_id" is a path inside the drive.
constexpr Handler<AERROR> kRequestsForResult[] = {
    {"set_loglevel", SetLogLevel},
    {"upload_api_command",
     [](CMounter& mounter, const JsonObject& request) {
       return mounter.UploadAPICommand(request["data"]);
     }},
    {"refresh_path",
     [](CMounter& mounter, const JsonObject& request) {
       return mounter.RefreshPath(Argument(request, "path"));
     }},
    {"exists_path",
     [](CMounter& mounter, const JsonObject& request) {
       return mounter.CheckExistPath(Argument(request, "path"));
     }},
    {"update_protocol_info",
     [](CMounter& mounter, const JsonObject& request) {
       return mounter.UpdateProtocolInfo(JsonObject(request.TextAt("param2")));
     }},
    {"file_lock",
     [](CMounter& mounter, const JsonObject& request) {
       return mounter.FileLock(Argument(request, "file_id"));
     }},
    {"file_unlock",
     [](CMounter& mounter, const JsonObject& request) {
       return mounter.FileUnlock(Argument(request, "file_id"), Argument(request, "force"));
     }},
    {"file_locked",
     [](CMounter& mounter, const JsonObject& request) {
       return mounter.FileLocked(Argument(request, "file_id"), Argument(request, "operated_by"));
     }},
    {"file_unlocked",
     [](CMounter& mounter, const JsonObject& request) {
       return mounter.FileUnlocked(Argument(request, "file_id"), Argument(request, "operated_by"),
                                   request["force"]);
     }},
    {"clear_locked_file",
     [](CMounter& mounter, const JsonObject&) {
       mounter.ClearLockedFile();
       return AERROR::SUCCESS;
     }},
};

constexpr Handler<std::string> kRequestsForText[] = {
    {"get_file_id",
     [](CMounter& mounter, const JsonObject& request) {
       return mounter.GetFileID(Argument(request, "path"));
     }},
    {"get_file_lock_list_of_local",
     [](CMounter& mounter, const JsonObject&) { return mounter.GetFileLockListOfLocal(); }},
};

// Nothing when the table lacks the word; `failure` when its handler throws.
template <class Result, size_t kCount>
std::optional<Result> Run(const Handler<Result> (&table)[kCount], CMounter& mounter,
                          const JsonObject& request, Result failure) {
  const std::string word = request.TextAt("cmd");
  for (const Handler<Result>& handler : table) {
    if (handler.word != word) continue;
    Result result = failure;
    RunGuarded(kLogService, word.c_str(), [&] { result = handler.handle(mounter, request); });
    return result;
  }
  return std::nullopt;
}

}  // namespace

JsonObject AnswerRequest(CMounter& mounter, const JsonObject& request) {
  if (const auto text = Run(kRequestsForText, mounter, request, std::string())) {
    return JsonOf({{"cmd", "result_string"}, {"result", *text}});
  }
  const auto result = Run(kRequestsForResult, mounter, request, AERROR::FAILED);
  if (!result) {
    TS_LOG(ERROR, kLogService, "%s Unknown command : %s", "ProcessParentRequest",
           request.TextAt("cmd").c_str());
  }
  return JsonOf(
      {{"cmd", "result"},
       {"data", JsonOf({{"result", static_cast<int>(result.value_or(AERROR::FAILED))}})}});
}
