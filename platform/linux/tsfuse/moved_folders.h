// `mv` to another disk copies a folder, reads it a second time and deletes all that it finds. What
// somebody else has put there in between was never copied.
#pragma once

#include <sys/types.h>

#include <map>
#include <mutex>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "platform/tsfuse.h"

namespace platform::tsfuse {

bool IsMover(pid_t process);

// Thread-safe.
class MovedFolders {
 public:
  // Takes from `entries`, which that process reads now, those that it didn't see the first time.
  // Leaves them whole for any other program than `mv`.
  void KeepToFirstRead(pid_t process, const std::string& folder, std::vector<DirEntry>& entries);
  // That process makes or renames a file there: it reads that folder to find a free name.
  void ForgetRead(pid_t process, const std::string& folder);

 private:
  using Names = std::set<std::string>;
  struct Mover {
    std::string started;  // Another process may get its number.
    std::unordered_map<std::string, Names> read;
  };

  std::mutex mutex_;
  std::map<pid_t, Mover> movers_;
};

}  // namespace platform::tsfuse
