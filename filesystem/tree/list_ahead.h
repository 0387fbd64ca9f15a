// Recognises a program that walks the tree (ls -R, find, du, a backup) and lists the folders that
// it is about to ask for, several at once, so that it does not pay a round trip for each.
//
// A walk is a run of directory reads, each of a folder whose parent was read in the same run. Every
// step earns a few listings, so what is listed in vain stays in proportion to the walk, and looking
// into a folder or two lists nothing else. Thread-safe; call it with no lock of a node held.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_set>

#include "platform/clock.h"

class File;

class ListAhead {
 public:
  // Around each directory read.
  void BeginRead(File& folder);
  void EndRead(File& folder);
  // For each listing that FolderListing::ListAheadOfWalk has started.
  void ListingEnded(File& folder, bool listed);

 private:
  bool IsWalkingLocked() const;
  void WantSubfolders(File& folder);
  void StartListings();

  std::mutex mutex_;
  int readers_ = 0;
  platform::TimePoint last_read_;
  int steps_ = 0;
  int credit_ = 0;   // How many more listings may be started.
  int running_ = 0;  // Also those of earlier walks.
  // Folders of this walk, by inode number.
  std::unordered_set<unsigned long long> read_, expanded_;
  // In the order in which a depth-first walk comes to them.
  std::map<std::string, std::weak_ptr<File>> wanted_;
};
