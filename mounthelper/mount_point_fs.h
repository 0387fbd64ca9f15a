// What the helper does on the disk, as root. Results are 0 or an errno value. No link is ever
// followed. Any thread.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <functional>
#include <string>

namespace MountPointFS {

struct Owner {
  uid_t uid;
  gid_t gid;
};

// Makes the folder `leaf` in `under` and gives it to `owner`. A folder that is theirs already is
// left as it is; an empty one that root has left behind is made anew; anything else is EEXIST.
int Create(const std::string& leaf, const std::string& under, Owner owner);

// 0 also when nothing is there. EBUSY while it is mounted, EPERM for what is not `uid`'s folder.
int RemoveDirectory(const std::string& path, uid_t uid);

// Runs `work` while no other runs for a name that differs at most in case, accents or width.
// `busy_code` when one still does after `wait`.
int Exclusively(const std::string& name, int busy_code, std::chrono::milliseconds wait,
                const std::function<int()>& work);

}  // namespace MountPointFS
