// What the mount service is asked for a drive. A record may come from the server or from a team's
// maintainer, so nothing in it decides what the service does beyond reaching the storage.
#pragma once

#include <string>

#include "agent/store/account.h"
#include "agent/store/drive.h"

namespace agent {

// Whether the text can be a folder's name.
bool IsMountName(const std::string& name);
// "/Volumes/" and one such name.
bool IsMountPath(const std::string& path);
// "/Volumes/<name>_<user>"; empty for a drive whose name can't be a folder's.
std::string UsualMountPath(const Drive& drive);

// `settings` are the user's; `typed` holds one-time sign-in values, which go into this copy only.
JsonObject BuildMountRequest(const Account& account, const Drive& drive, const std::string& path,
                             const JsonObject& settings, const JsonObject& typed);

}  // namespace agent
