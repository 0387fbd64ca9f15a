#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "common/deadline.h"
#include "service/drives/drive_session.h"

using SessionPtr = std::shared_ptr<DriveSession>;
using Sessions = std::vector<SessionPtr>;

// The parent's drive sessions, oldest first. Its lock is held only while the list is read or
// changed, so no drive can hold up another. Any thread.
class DriveList {
 public:
  // The process's list; it is never destroyed.
  static DriveList& Instance();

  // Returns the older sessions, so of two mounts at once exactly one sees the other.
  Sessions Add(SessionPtr session);
  void Remove(const DriveSession& session);

  Sessions All() const;
  // `wanted` runs without the list's lock.
  Sessions Select(const std::function<bool(DriveSession&)>& wanted) const;

  // Both wait for an operation that holds the found session's lock; null when none is found.
  // By path: the mounted drive that holds it, in any Unicode form; the innermost and newest wins.
  SessionPtr FindMountedDrive(const std::string& path) const;
  SessionPtr FindMountedDrive(int drive_id) const;

 private:
  mutable std::mutex mutex_;
  Sessions sessions_;
};

// Unmounts the sessions side by side. Returns how many have finished, well or not, by the deadline;
// the others go on.
size_t UnmountInParallel(const Sessions& sessions, bool force, bool all, Deadline deadline);
