// The commands that report on the drives, and those that are passed on to them.
#include "common/control/result_codes.h"
#include "common/control/serving.h"
#include "common/log.h"
#include "service/backend/mount_backend.h"
#include "service/commands/msg_processor.h"
#include "service/drives/drive_list.h"
#include "service/settings.h"

namespace MsgProcessor {
namespace {

constexpr const char* kStateNames[] = {"mounting", "mounted", "unmounting", "unmounted"};

JsonObject MountsRecord(const DriveSession& session, const JsonObject& mount_info) {
  JsonObject record = JsonOf({{"path", session.GetMountedPath()},
                              {"drive_id", session.GetDriveIDText()},
                              {"guid", session.GetDriveGuid()},
                              {"owner", OwnerTag(session.GetUserToken())},
                              {"state", kStateNames[static_cast<int>(session.GetState())]}});
  if (mount_info.Find("luid")) {
    record.Insert("luid", JsonOf({{"low", mount_info.NumberAt("luid/low")},
                                  {"high", mount_info.NumberAt("luid/high")}}));
  }
  for (const char* member : {"pc_username", "sid"}) {
    if (mount_info.Find(member)) record.Insert(member, mount_info.TextAt(member));
  }
  return record;
}

// The last session's answer; `otherwise` when there is no session.
int SendToEach(const Sessions& sessions, const JsonObject& request, int otherwise) {
  int result = otherwise;
  for (const SessionPtr& session : sessions) {
    result = session->SendJsonReceiveInt(request);
    TS_LOG(DEBUG, kLogService, "%s : return of send_json_int : %d", "SendToAllChild", result);
  }
  return result;
}

}  // namespace

JsonObject GetConnectedDriveList(const JsonObject&) {
  JsonObject drives, mounts;  // Null while they are empty, as the clients expect.
  for (const SessionPtr& session : DriveList::Instance().All()) {
    const JsonObject record = session->CopyRecord();
    const auto mount_info = record.Find("mount_info");
    if (!mount_info) continue;
    const std::string path = session->GetMountedPath();
    drives.InsertArrayItem(path);
    if (!path.empty()) mounts.InsertArrayItem(MountsRecord(*session, *mount_info));
  }
  return JsonOf({{"drives", drives}, {"mounts", mounts}});
}

JsonObject NumbersOfDrive(const JsonObject&) {
  return Result(static_cast<int>(DriveList::Instance().All().size()));
}

JsonObject FSKitStatus(const JsonObject&) {
  return JsonOf({{"ret_code", ret_code::kSuccess},
                 {"result", MountBackendChooser::Instance().CollectFSKitStatusJson()}});
}

JsonObject UpdateProtocolInfo(const JsonObject& request) {
  const std::string id = request.TextAt("param1");
  const Sessions sessions =
      DriveList::Instance().Select([&](DriveSession& session) { return session.HasDriveID(id); });
  return Result(SendToEach(sessions, request, ret_code::kFailed));
}

JsonObject SetLogLevel(const JsonObject& request) {
  if (!request.HasObject("/data") || !::SetLogLevel(request["data"]["level"])) {
    return Result(ret_code::kFailed);
  }
  return Result(SendToEach(DriveList::Instance().All(), request, ret_code::kSuccess));
}

JsonObject UploadAPICommand(const JsonObject& request) {
  if (!request.HasObject("/data/mount_point")) return Result(ret_code::kFailed);
  const std::string mount_point = request["data"]["mount_point"];
  TS_LOG(DEBUG, kLogService, "%s %s", __func__, mount_point.c_str());
  const Sessions sessions = DriveList::Instance().Select(
      [&](DriveSession& session) { return session.GetMountedPath() == mount_point; });
  return Result(sessions.empty() ? ret_code::kFailed
                                 : sessions.front()->SendJsonReceiveInt(request));
}

JsonObject SendPathToChild(const JsonObject& request) {
  if (!request.HasObject("/data/path")) return Result(ret_code::kFailed);
  const std::string path = request["data"]["path"];
  TS_LOG(DEBUG, kLogService, "%s %s", __func__, path.c_str());
  int result = ret_code::kNoSession;
  if (const SessionPtr session = DriveList::Instance().FindMountedDrive(path)) {
    TS_LOG(DEBUG, kLogService, "%s Found child service of %s", __func__, path.c_str());
    result = session->SendJsonReceiveInt(request);
  } else {
    TS_LOG(ERROR, kLogService, "%s There is no child ts3svc for %s ", __func__, path.c_str());
  }
  TS_LOG(DEBUG, kLogService, "%s result : %d", __func__, result);
  return Result(result);
}

}  // namespace MsgProcessor
