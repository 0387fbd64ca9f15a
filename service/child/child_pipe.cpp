#include "service/child/child_pipe.h"

#include <csignal>

#include "common/background.h"
#include "common/control/result_codes.h"
#include "common/guarded.h"
#include "common/json_of.h"
#include "platform/process.h"
#include "service/child/mounter.h"
#include "service/child/request_table.h"

namespace {

constexpr int kUnmountLimitSeconds = 300;

// Nothing when it takes too long. It still runs then, so all that the caller may do is to die.
std::optional<AERROR> UnmountWithinLimit(CMounter& mounter, bool force, bool service_ends = false) {
  const auto unmount = [&mounter, force, service_ends] {
    AERROR result = AERROR::FAILED;
    RunGuarded(kLogService, "TryUnmount", [&] {
      result = service_ends ? mounter.FinishUploadsAndUnmount() : mounter.TryUnmount(force);
    });
    return result;
  };
  return AwaitResult(RunInBackground(unmount),
                     Deadline(std::chrono::seconds(kUnmountLimitSeconds)));
}

int ResultOfUnmount(std::optional<AERROR> result) {
  if (!result) return ret_code::kTimedOut;
  return *result == AERROR::FS_UNMOUNT_EXIST_UPLOADING ? ret_code::kUploadsRunning : *result;
}

}  // namespace

CChildPipe::CChildPipe(const std::string& pipe_id)
    : name_(PipeBaseName(pipe_id)),
      requests_(name_ + kRequestSession),
      events_(name_ + kEventSession) {}

bool CChildPipe::Open() {
  // Nobody but the parent opens the other ends.
  const auto give_up = platform::ParentIsGone;
  if (!requests_.ConnectPipe(give_up)) {
    TS_LOG(ERROR, kLogService, "%s: failed to connect to pipe %s", "StartChild", name_.c_str());
    return false;
  }
  TS_LOG(DEBUG, kLogService, "%s: connected to pipe %s", "StartChild", name_.c_str());
  if (!events_.CreatePipe([&] { return give_up() || ParentIsLost(); })) {
    TS_LOG(ERROR, kLogService, "%s: failed to create client pipe of %s", "StartChild",
           name_.c_str());
    return false;
  }
  TS_LOG(DEBUG, kLogService, "%s: created client pipe of %s", "StartChild", name_.c_str());
  return true;
}

std::optional<JsonObject> CChildPipe::RequestDriveInfo() {
  Reply(JsonOf({{"cmd", "request_drive_info"}}));
  const auto text = requests_.ReadFromPipe(Deadline::Never());
  if (!text) return std::nullopt;
  TS_LOG(DEBUG, kLogService, "%s:: %d received response", __func__, getpid());
  return JsonObject::Parse(*text).value_or(JsonObject());
}

void CChildPipe::SendMountResponse(int result, const std::string& mount_point) {
  Reply(JsonOf(
      {{"cmd", "mount_result"}, {"data", JsonOf({{"result", result}, {"mounted", mount_point}})}}));
}

void CChildPipe::ReceiveParentRequests(CMounter& mounter) {
  while (const auto text = requests_.ReadFromPipe(Deadline::Never())) {
    const JsonObject request = JsonObject::Parse(*text).value_or(JsonObject());
    if (request.TextAt("cmd") != "disconnect") {
      Reply(AnswerRequest(mounter, request));
    } else if (Unmount(mounter, request)) {
      return;
    }
  }
  ForceUnmountOnParentLoss(mounter);
}

bool CChildPipe::Unmount(CMounter& mounter, const JsonObject& request) {
  const bool force = request.BoolAt("force");
  TS_LOG(DEBUG, kLogService, "Start unmounting with force : %d", force);
  const int result =
      ResultOfUnmount(UnmountWithinLimit(mounter, force, request.BoolAt("service_ends")));
  if (result == ret_code::kTimedOut) {
    TS_LOG(ERROR, kLogService, "Timeout occurred while unmounting.");
  }
  TS_LOG(DEBUG, kLogService, "unmount ret %d", result);
  TS_LOG(MESSAGE, kLogService, "UNMOUNT-PROTOCOL-INFO pm_ tokens %s (#1177)",
         mounter.manager().TokenPrints().c_str());
  Reply(JsonOf({{"cmd", "result_unmount"},
                {"result", result},
                {"protocol_info", mounter.manager().ToJson()}}));
  if (result == ret_code::kTimedOut) raise(SIGKILL);
  return result == ret_code::kSuccess;
}

void CChildPipe::ForceUnmountOnParentLoss(CMounter& mounter) {
  TS_LOG(ERROR, kLogService,
         "%s: parent link lost while mounted (parent request pipe returned no data; parent_req "
         "connected=%d, child_req connected=%d) - forcing unmount with a %d s deadline",
         __func__, requests_.IsConnected(), events_.IsConnected(), kUnmountLimitSeconds);
  if (const auto result = UnmountWithinLimit(mounter, /*force=*/true)) {
    TS_LOG(MESSAGE, kLogService, "%s: forced unmount finished (%d)", __func__, *result);
    return;
  }
  TS_LOG(ERROR, kLogService,
         "%s: forced unmount did not finish within %d s - terminating the child", __func__,
         kUnmountLimitSeconds);
  raise(SIGKILL);
}
