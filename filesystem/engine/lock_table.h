// The files that this user or a colleague has locked through the team's lock service.
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "common/aerror.h"

// Takes exact paths. Thread-safe.
class LockTable {
 public:
  void Lock(const std::string& path, std::string operated_by, bool by_self);
  // FILE_NOT_FOUND when not locked; ACCESS_DENIED when this user asks, without force, to remove a
  // colleague's lock.
  AERROR Unlock(const std::string& path, bool by_self, bool force);
  void Clear();
  std::string ToJson() const;

  // ACCESS_VIOLATION for a colleague's lock and, when `strict`, for this user's own as well.
  AERROR CheckPathNotLocked(const std::string& path, bool strict) const;
  // The colleague who has locked the file.
  std::optional<std::string> FindOtherHolder(const std::string& path) const;
  // The same for anything below the folder.
  AERROR IsLockedFileInFolder(const std::string& folder, bool strict) const;

 private:
  struct _LOCKED_FILE {
    std::string operated_by;
    bool by_self = false;
  };

  mutable std::mutex mutex_;
  std::map<std::string, _LOCKED_FILE> locks_;
};
