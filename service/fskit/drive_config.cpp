#include "service/fskit/drive_config.h"

#include <algorithm>

#include "common/json_of.h"
#include "common/places.h"
#include "filesystem/file_system_api.h"

namespace {

// The upload's, and those that change what the file system does.
JsonObject MountOptions(const JsonObject& mount_info) {
  JsonObject options = JsonOf({{"sync_upload", static_cast<int>(mount_info["sync_upload"])}});
  for (const MountFlag& option : kMountFlags) {
    if (!option.feature || option.is_number) continue;
    options.Insert(option.member, static_cast<bool>(mount_info[option.member]));
  }
  return options;
}

bool IsPrintable(char byte) { return byte == '\t' || (byte >= ' ' && byte <= '~'); }

}  // namespace

JsonObject BuildFSKitDriveConfig(const JsonObject& record, const std::string& protocol,
                                 const FSKitOAuthEndpoints& endpoints) {
  const JsonObject mount_info = record["mount_info"];
  const std::string remote_path = mount_info.TextAt("remote_path");
  JsonObject config = JsonOf({
      {"schema", kDriveConfigSchema},
      {"protocol", protocol},
      {"type", record.TextAt("type")},
      {"pid", record.TextAt("protocol_info/pid")},
      {"root_path", remote_path.empty() ? "/" : remote_path},
      {"option_fields", record.Find("option_info").value_or(JsonObject::GetEmptyObject())},
      {"credential", record["connect_info"]},
      {"volume_name", mount_info.TextAt("name")},
      {"read_only", static_cast<bool>(mount_info["read_only"])},
      {"mount_options", MountOptions(mount_info)},
      {"oauth", JsonOf({{"auth_url", endpoints.auth_url},
                        {"token_url", endpoints.token_url},
                        {"app", endpoints.app}})},
  });
  if (mount_info.Find("remote_root"))
    config.Insert("remote_root", mount_info.TextAt("remote_root"));
  if (const auto info = record.Find("protocol_info")) config.Insert("protocol_info", *info);
  return config;
}

TsfsIniFilterResult FilterTsfsIniText(std::string_view text) {
  TsfsIniFilterResult result;
  while (!text.empty()) {
    std::string_view line = text.substr(0, text.find('\n'));
    const bool has_line_feed = line.size() < text.size();
    text.remove_prefix(line.size() + has_line_feed);
    if (has_line_feed && line.ends_with('\r')) line.remove_suffix(1);
    if (std::ranges::all_of(line, IsPrintable)) {
      result.text.append(line).append(has_line_feed ? "\n" : "");
    } else {
      ++result.dropped_lines;
    }
  }
  result.too_large = result.text.size() > kLongestTsfsIni;
  if (result.too_large) result.text.clear();
  return result;
}

bool AddTsfsIniToDriveConfig(JsonObject& config, const TsfsIniFilterResult& settings) {
  return !settings.too_large && config.Insert("tsfs_ini", settings.text);
}

std::string DriveConfigDir() { return GetSettingsPath("fskit"); }
