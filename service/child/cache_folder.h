#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/unique_fd.h"

// One child's folder in the cache root, for as long as the object lives.
//
// A folder is emptied at every mount, so two things are made sure of. It is ours: this user has
// made it and only he may enter it, outside the default root it carries a marker, the user's own
// folder of the drive's name is left alone in favour of "<name>.tscache", and files that he has put
// into ours stay. And no other child works in it: each holds a lock beside its folder, and a second
// drive of the same name takes "<name>.2", then "<name>.3".
//
// Other users may write in the root, and put something else in the folder's place. So all paths
// that are given out lead through the open folder, for as long as the object lives.
class CacheFolder {
 public:
  struct Request {
    std::string root;
    bool is_default_root = false;
    std::string drive_name;
    // Saves the unsent files that an earlier child has left in a folder, under the name of that
    // child's drive. Called for each folder that nobody holds and that is this drive's or has such
    // files, before it is emptied; last for the one that is taken.
    std::function<void(const std::string& folder, const std::string& drive_name)> rescue;
    // The file that remembers the roots of earlier mounts until nothing is left to save there.
    // Empty: only `root` is looked into.
    std::string roots_file;
    // The child of an earlier run of the service ends within 300 s, and is waited for.
    std::chrono::milliseconds wait_for_predecessor = std::chrono::seconds(310);
    std::function<bool()> give_up = [] { return false; };
  };

  // The folder holds nothing of ours afterwards but what could not be rescued yet. Nothing for a
  // name that can't be a folder's, or when no folder can be had.
  static std::optional<CacheFolder> Claim(const Request& request);

  const std::string& path() const { return path_; }

 private:
  bool Rescue(const Request& request, const std::string& path, platform::UniqueFd folder);
  bool RescueRoot(const Request& request, const std::string& root);
  void RescueEarlierRoots(const Request& request);

  std::string path_;
  std::vector<platform::UniqueFd> held_;  // Locks, and open folders.
};
