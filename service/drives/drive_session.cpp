#include "service/drives/drive_session.h"

#include "common/control/result_codes.h"
#include "common/log.h"
#include "service/drives/drive_list.h"
#include "service/drives/events.h"

int DriveSession::SendJsonReceiveInt(const JsonObject& request) {
  const auto text = SendJsonReceiveResult(request);
  if (!text) return ret_code::kNoAnswer;
  const auto reply = JsonObject::Parse(*text);
  if (!reply) TS_LOG(ERROR, kLogService, "Json message parsing error.");
  return reply ? static_cast<int>(reply->NumberAt("data/result", ret_code::kNoAnswer))
               : ret_code::kNoAnswer;
}

void DriveSession::NotifyDisconnected(const char* reason) {
  state_ = State::kUnmounted;
  PublishUnmountStep("disconnected", reason);
}

void DriveSession::PublishUnmountStep(const char* method, const char* state) const {
  JsonObject data = JsonOf({{"method", method}, {"drive", GetMountedPath()}});
  if (state) data.Insert("state", state);
  PublishEvent(FsEventMessage(data));
}

void DriveSession::RemoveSelfFromChildList() { DriveList::Instance().Remove(*this); }
