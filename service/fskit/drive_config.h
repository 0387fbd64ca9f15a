// The configuration file that describes one drive to the FSKit extension. It is the source of the
// drive's mount, and it holds the drive's credentials: only the user may read it.
#pragma once

#include <string>
#include <string_view>

#include "common/json_object.h"

inline constexpr int kDriveConfigSchema = 1;
inline constexpr char kFSKitVolumeType[] = "tsfs";

// Where the extension renews OAuth tokens.
struct FSKitOAuthEndpoints {
  std::string auth_url;
  std::string token_url;
  std::string app;
};

// `protocol` names the connector's library. Throws for a flag of the wrong kind: "read_only":
// "true" must not give a drive that can be written.
JsonObject BuildFSKitDriveConfig(const JsonObject& record, const std::string& protocol,
                                 const FSKitOAuthEndpoints& endpoints);

inline constexpr size_t kLongestTsfsIni = 65536;

struct TsfsIniFilterResult {
  std::string text;  // Empty when it is too large.
  size_t dropped_lines = 0;
  bool too_large = false;
};

// Keeps the lines that are printable ASCII, and ends them with plain line feeds.
TsfsIniFilterResult FilterTsfsIniText(std::string_view text);
// False, with nothing added, when the text is too large.
bool AddTsfsIniToDriveConfig(JsonObject& config, const TsfsIniFilterResult& settings);

// The folder of all these files; it is not created here. Empty when the home folder is unknown.
std::string DriveConfigDir();
