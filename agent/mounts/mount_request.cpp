#include "agent/mounts/mount_request.h"

#include <climits>

#include "common/json_of.h"
#include "common/path.h"
#include "common/places.h"

namespace agent {
namespace {

constexpr std::string_view kVolumes = "/Volumes/";

}  // namespace

bool IsMountName(const std::string& name) {
  return IsPlainName(name) && name.size() <= NAME_MAX && name.find('\0') == std::string::npos;
}

bool IsMountPath(const std::string& path) {
  return path.starts_with(kVolumes) && IsMountName(path.substr(kVolumes.size()));
}

std::string UsualMountPath(const Drive& drive) {
  const std::string name = drive.Name();
  return IsMountName(name) ? std::string(kVolumes) + name + "_" + GetUserName() : "";
}

JsonObject BuildMountRequest(const Account& account, const Drive& drive, const std::string& path,
                             const JsonObject& settings, const JsonObject& typed) {
  JsonObject request = StorableRecord(drive.record, drive.guid);
  request.Insert("cmd", "connect");
  request.Insert("cache_info",
                 JsonOf({{"path", settings["cache_path"]}, {"size", settings["cache_size"]}}));
  PutOneTimeValues(request, typed);

  JsonObject mount_info = ObjectIn(request, "mount_info");
  mount_info.Insert("osx_mount_path", path);
  mount_info.Insert("luid", JsonOf({{"low", 0}, {"high", 0}}));
  mount_info.Insert("sid", "");
  mount_info.Insert("pc_username", GetUserName());
  mount_info.Remove("icon_path");
  mount_info.Remove("use_dbfs");
  // A "local drive" lets this machine's other users in. Who publishes a drive can't decide that.
  if (IsTeamDrive(drive.record)) mount_info.Insert("mount_type", "network drive");

  JsonObject protocol_info = ObjectIn(request, "protocol_info");
  protocol_info.Insert("drive_guid", drive.guid);
  protocol_info.Insert("drive_id", drive.id);
  protocol_info.Insert("user_token", account.token);
  protocol_info.Insert("device_id", TSCore::QueryDeviceID());
  protocol_info.Insert("item_type", IsTeamDrive(drive.record) ? "team" : "personal");
  protocol_info.Insert("session_key", account.core.GetSession());
  protocol_info.Insert("drive_unlock", settings["drive_unlock"]);
  protocol_info.Insert("tfls_support", !drive.IsLocal());
  if (!drive.IsLocal()) protocol_info.Insert("api_server_url", account.core.GetAPIServer());
  return request;
}

}  // namespace agent
