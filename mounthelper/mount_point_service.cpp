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
  if (const auto rejection = MountPointPolicy::Validate(name, user_)) {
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
