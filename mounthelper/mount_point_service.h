#pragma once

#include <string>

#include "mounthelper/mount_point_fs.h"

// The helper as one calling user sees it. Both requests answer 0 or an errno value: EINVAL for a
// name that is not this user's to ask for.
class MountPointService {
 public:
  explicit MountPointService(uid_t uid);

  int CreateMountPoint(const std::string& name) const;
  int RemoveMountPoint(const std::string& name) const;

 private:
  MountPointFS::Owner owner_;
  std::string user_;  // Empty for a user id that the user database lacks.
};
