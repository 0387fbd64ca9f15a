#pragma once

#include "common/json_object.h"
#include "common/log.h"
#include "common/protocol.h"

struct DriveOptions {
  bool name_type = false;  // Tell the connector which of its types the drive has.
  // Listings may go to the change sink instead of returning their items: for a mount only.
  bool background_listing = false;
};

// Gives a new connector what the drive's record says, before it signs in. A connector refuses the
// options that it has no use for, so their results say nothing; what is thrown ends the sign-in.
inline void SetDriveOptions(IProtocol_V2& connector, const JsonObject& drive, DriveOptions how) {
  const auto set = [&](const char* key, const std::string& value) {
    connector.SetOpt(key, value.c_str());
  };
  set("pid", drive.TextAt("protocol_info/pid"));
  set("option_fields", drive.Find("option_info").value_or(JsonObject()).ToText());
  if (how.name_type) set("type", drive.TextAt("type"));
  // One of the wrong kind throws: taken for none, it would open the whole storage.
  if (const auto folder = drive.Find("mount_info/remote_path")) set("root_path", *folder);
  if (LogEnabled(LOGLEVEL::VERBOSE)) set("verbose", "on");
  if (connector.GetFeature() & kFeatureAsyncListing)
    set(how.background_listing ? "async_filelist" : "disable_async_filelist", "on");
}
