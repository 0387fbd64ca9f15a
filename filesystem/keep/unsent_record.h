// What lets a file's unsent content outlive the death of the mount's process.
//
// In <cache folder>/unsent lie <n>.data, a hard link to the file's complete cache file, and
// <n>.json, which says whose content it is. The next start brings them to the keep folder.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace tskeep {

struct UnsentFile {
  std::string path;       // On the drive, with a leading slash.
  std::string server_id;  // Empty for a file that is not on the server.
  long long size = 0;
  std::string cache_file;          // ICacheObj::GetCompleteFilePath; empty while parts are missing.
  unsigned long long version = 0;  // Of the content. Not in the record.
  bool may_be_damaged = false;     // Only ReadUnsentPair tells.

  bool operator==(const UnsentFile&) const = default;
};

// Where this process writes its records; empty for nowhere. Their numbers follow those that are
// there. Answers the pairs found, oldest first, as paths without an extension.
std::vector<std::string> OpenUnsentFolder(const std::string& folder);
// `cache_file` is the path of the link, which may be missing; `size` is what there is of the data.
// It may be damaged when that is too little, or when a power cut came before it was synced: the
// disk then has the file's name and length, but not its content. The data of a damaged record, as a
// power cut leaves it too, is called "/unsent <n>".
UnsentFile ReadUnsentPair(const std::string& stem);
void RemoveUnsentPair(const std::string& stem);

// The record of one node. Thread-safe, and its lock is a leaf. Destroying the object leaves the
// files, as they must stay when the content was neither sent nor kept. It does nothing in a
// process that has no such folder.
class UnsentRecord {
 public:
  // Writes a new pair, then removes the old one; cheap when nothing differs. After a Sync it syncs
  // too. A full disk may leave the data without its name until the next time (logged). False when
  // the disk refused (logged); the old pair then stays, unless only the sync has failed.
  // With `beside_former` the pair that was set aside stays, too.
  bool Write(const UnsentFile& file, bool beside_former = false);
  // Returns when the pair would survive a power cut, and so will what the next Writes are given.
  // False when the disk refused (logged).
  bool Sync();

  // The file is emptied, but what it held still counts.
  void SetAside();
  // What was written since counts no more; the pair that was set aside, if any, takes its place.
  void BringBack();

  // The content is sent, deleted or given up. Call it before the cache object turns 'r'.
  void Drop();
  bool Exists() const;

 private:
  struct Pair {
    std::string stem;
    UnsentFile file;
    // The version of the content that is on the disk, with the record that says so.
    std::optional<unsigned long long> synced = {};
  };

  bool WriteLocked(const UnsentFile& file);
  static bool SyncPair(Pair& pair);
  static void Remove(std::unique_ptr<Pair>& pair);

  mutable std::mutex mutex_;
  std::unique_ptr<Pair> pair_, former_;  // Nearly every node has none.
};

}  // namespace tskeep
