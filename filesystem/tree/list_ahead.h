// Recognises a program that walks the tree (ls -R, find, du, a backup) and lists the folders that
// it is about to ask for, several at once, so that it does not pay a round trip for each.
//
// A walk is a run of directory reads, each of a folder whose parent was read in the same run.
// Services count requests: so nothing is listed deeper than the walk has gone, and no more listings
// lie unread than it has read folders. It costs at most twice what it needs, and looking into a
// folder or two lists nothing else. Thread-safe; call it with no lock of a node held.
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
  // For the first program that looks into a new drive.
  void ListRoot(File& root);
  // For each listing that FolderListing::ListAhead has started.
  void ListingEnded(File& folder, bool listed);

 private:
  bool IsWalkingLocked() const;
  bool MayStartLocked() const;
  void WantSubfolders(File& folder);
  void StartListings();

  std::mutex mutex_;
  int readers_ = 0;
  platform::TimePoint last_read_;
  size_t steps_ = 0;
  size_t deepest_ = 0;
  int running_ = 0;  // Also those of earlier walks.
  // Folders of this walk, by inode number.
  std::unordered_set<unsigned long long> read_, expanded_;
  std::unordered_set<unsigned long long> unread_;  // Listed ahead, or being so.
  // In the order in which a depth-first walk comes to them.
  std::map<std::string, std::weak_ptr<File>> wanted_;
};
