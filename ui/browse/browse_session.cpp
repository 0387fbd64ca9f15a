#include "ui/browse/browse_session.h"

#include <algorithm>
#include <climits>

#include "common/json_of.h"
#include "ui/protocols/protocol_info.h"
#include "ui/util/json_fields.h"

namespace ui {
namespace {

bool namesAFolder(const std::string& text) { return !text.empty() && text != "/"; }

}  // namespace

JsonObject buildBrowseSessionSpec(const JsonObject& info, const std::optional<QString>& logPath,
                                  bool verbose) {
  JsonObject spec = JsonOf({{"type", info.TextAt("type")},
                            {"pid", info.TextAt("protocol_info/pid")},
                            {"verbose", verbose}});
  for (const char* part : {"connect_info", "option_info", "protocol_info"}) {
    spec.Insert(part, objectOf(info, part));
  }
  const std::string root_path = info.TextAt("mount_info/remote_path");
  if (namesAFolder(root_path)) spec.Insert("root_path", root_path);
  if (logPath && !logPath->isEmpty()) spec.Insert("log_path", logPath->toStdString());
  return spec;
}

std::string browseRootIdOf(const JsonObject& info, const std::string& rootId) {
  const std::string chosen = info.TextAt("mount_info/remote_root");
  return namesAFolder(chosen) ? chosen : rootId;
}

int browseTransferLimitOf(const TsbrSession& session, const JsonObject& info) {
  if (!session.isFtpFamily()) return INT_MAX;
  const long long sessions =
      info.NumberAt("option_info/values/max_sessions/value", kDefaultSessions);
  return std::clamp<long long>(sessions, 2, INT_MAX) - 1;
}

void applyBrowseCredentials(JsonObject& info, const JsonObject& credentials) {
  if (credentials.GetKeys().empty()) return;
  JsonObject connect_info = objectOf(info, "connect_info");
  JsonObject values = objectOf(connect_info, "values");
  for (const std::string& name : credentials.GetKeys()) {
    JsonObject node = objectOf(values, name.c_str());
    node.Insert("will_delete", true);
    node.Insert("value", credentials[name]);
    values.Insert(name.c_str(), node);
  }
  connect_info.Insert("values", values);
  info.Insert("connect_info", connect_info);
}

bool savesAuth(const JsonObject& info) { return info.BoolAt("connect_info/save_auth", true); }

JsonObject mergeSilentRefreshInfo(const JsonObject& info, const JsonObject& connectInfo) {
  JsonObject merged = info.Copy();
  if (!savesAuth(info)) return merged;
  merged.Insert("connect_info", connectInfo);
  if (!info["protocol_info"].IsObject()) return merged;
  const JsonObject results = objectOf(connectInfo, "results");
  for (const char* key : kTokenKeys) {
    if (!results.TextAt(key).empty()) merged["protocol_info"].Insert(key, results.TextAt(key));
  }
  return merged;
}

}  // namespace ui
