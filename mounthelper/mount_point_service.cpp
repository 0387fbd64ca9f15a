#include "mounthelper/mount_point_service.h"

#include <pwd.h>

#include <cerrno>

#include "common/path.h"
#include "mounthelper/helper_log.h"
#include "mounthelper/mount_point_policy.h"

namespace {

using namespace std::chrono_literals;

constexpr char kVolumes[] = "/Volumes";
constexpr gid_t kGroupOfUnknownUsers = 20;
constexpr size_t kUserEntrySize = 16 * 1024;

bool IsLogInName(const std::string& name) {
  passwd entry;
  passwd* found = nullptr;
  char texts[kUserEntrySize];
  return getpwnam_r(name.c_str(), &entry, texts, sizeof texts, &found) == 0 && found;
}

// "Files_jo_ann" is for jo_ann, if there is such a user, and not for ann.
bool IsForLongerName(const std::string& name, const std::string& user) {
  const size_t end = name.size() - user.size() - 1;
  for (size_t at = name.find('_', 1); at < end; at = name.find('_', at + 1)) {
    if (IsLogInName(name.substr(at + 1))) return true;
  }
  return false;
}

}  // namespace

MountPointService::MountPointService(uid_t uid) : owner_{uid, kGroupOfUnknownUsers} {
  passwd entry;
  passwd* found = nullptr;
  char texts[kUserEntrySize];
  if (getpwuid_r(uid, &entry, texts, sizeof texts, &found) == 0 && found) {
    user_ = entry.pw_name;
    owner_.gid = entry.pw_gid;
  }
}

int MountPointService::CreateMountPoint(const std::string& name) const {
  auto rejection = MountPointPolicy::Validate(name, user_);
  if (!rejection && IsForLongerName(name, user_)) {
    rejection = MountPointPolicy::Rejection::kWrongUser;
  }
  if (rejection) {
    HELPER_LOG(LOG_ERR, "create rejected name=%s uid=%u why=%s", name.c_str(), owner_.uid,
               MountPointPolicy::RejectionName(*rejection));
    return EINVAL;
  }
  return MountPointFS::Exclusively(name, EEXIST, 1s,
                                   [&] { return MountPointFS::Create(name, kVolumes, owner_); });
}

int MountPointService::RemoveMountPoint(const std::string& name) const {
  if (MountPointPolicy::Validate(name, user_)) return EINVAL;
  return MountPointFS::Exclusively(name, EBUSY, 0s, [&] {
    return MountPointFS::RemoveDirectory(JoinPath(kVolumes, name), owner_.uid);
  });
}
