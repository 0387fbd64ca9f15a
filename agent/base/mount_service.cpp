#include "agent/base/mount_service.h"

#include "agent/base/log.h"
#include "clientlib/ts3api.h"
#include "common/control/result_codes.h"
#include "common/control/zmq_socket.h"
#include "common/json_of.h"
#include "common/places.h"
#include "platform/mounts.h"
#include "platform/profile.h"
#include "platform/system.h"

namespace agent::mount_service {
namespace {

using Receiver = std::function<void(const JsonObject& event)>;

int Exchange(const std::string& request, std::string& reply, int limit_ms) {
  char* text = nullptr;
  if (const int result = TS3_REQUEST(request.c_str(), &text, limit_ms)) return result;
  reply = text;
  TS3_FREE(text);
  return ret_code::kSuccess;
}

// The reply's "data"; a failure on the way is told as the service tells its own.
JsonObject Request(const JsonObject& request, int limit_ms) {
  std::string text;
  const int result = Exchange(request.ToText(), text, limit_ms);
  const JsonObject reply = JsonObject::Parse(text).value_or(JsonObject());
  if (const auto data = reply.Find("data")) return data->Copy();
  return JsonOf({{"ret_code", result ? result : ret_code::kBadArgument}});
}

void Deliver(const char* text, void* receiver) {
  if (const auto event = JsonObject::Parse(text)) (*static_cast<Receiver*>(receiver))(*event);
}

}  // namespace

bool Open(Receiver receiver) {
  static Receiver kept;
  kept = std::move(receiver);
  return TS3_INIT("tsagent") == ret_code::kSuccess &&
         TS3_SET_CALLBACK(Deliver, &kept, 0, 0) == ret_code::kSuccess;
}

Reply Send(const JsonObject& request, int limit_ms) {
  const JsonObject data = Request(request, limit_ms);
  const int code = static_cast<int>(data.NumberAt("ret_code", ret_code::kBadArgument));
  TS_LOG_AT(code == ret_code::kSuccess ? LOGLEVEL::DEBUG : LOGLEVEL::WARNING, kLogAgent,
            "The service answers [%s] with %d", request.TextAt("cmd").c_str(), code);
  return {code, data.TextAt("message")};
}

int Unmount(const std::string& path, bool force) {
  const JsonObject data = JsonOf({{"unmount_path", path}});
  return Send(JsonOf({{"cmd", "disconnect"}, {"force", force}, {"data", data}}), kNoLimit).code;
}

std::optional<std::vector<LiveMount>> ListMounts() {
  const JsonObject data = Request(JsonOf({{"cmd", "get_connected_drive_list"}}), kShortLimitMs);
  if (data.NumberAt("ret_code") != ret_code::kSuccess) return std::nullopt;
  std::vector<LiveMount> mounts;
  for (const JsonObject& mount : data.ItemsAt("mounts")) {
    // An ejected drive stays in the service's list as mounted, while its uploads go on.
    const std::string path = mount.TextAt("path");
    mounts.push_back({mount.TextAt("guid"), path, mount.TextAt("owner"),
                      mount.TextAt("state") == "mounted" && platform::IsMounted(path),
                      // Only the agent's requests have a guid; the others are listed by their id.
                      mount.TextAt("guid") != mount.TextAt("drive_id")});
  }
  return mounts;
}

std::string Identity() {
  std::string reply;
  return Exchange(std::string(kSubPortRequest), reply, kShortLimitMs) ? "" : reply;
}

std::string LastEnded() {
  const auto run = ReadProfileValue("NET", "ENDED", GetSettingsPath("ts3svc.ini"));
  // After a restart of the machine another run may have its process id.
  const std::string boot = platform::BootId() + " ";
  return run && run->starts_with(boot) ? " pid=" + run->substr(boot.size()) : "";
}

}  // namespace agent::mount_service
