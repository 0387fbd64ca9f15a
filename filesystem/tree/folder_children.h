// The nodes in one folder, by NameKey. Thread-safe.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

class File;

// What stays when the server's copies are dropped from the tree.
enum class Spare { kUnsent, kUnsentAndOpen };

class FolderChildren {
 public:
  using Node = std::shared_ptr<File>;
  using Map = std::map<std::string, Node>;

  explicit FolderChildren(File& folder) : folder_(folder) {}

  // Who holds it sees no child come or go. It is taken before those of the folders below.
  std::recursive_mutex& lock() const { return lock_; }

  Node Find(const std::string& key) const;
  bool IsEmpty() const;
  std::vector<Node> Snapshot() const;
  Map SnapshotByKey() const;

  // Both give the node that had the key. A listing that is running has no say about a taken key.
  Node Put(const std::string& key, Node child);
  Node Take(const std::string& key);
  Map TakeAll();
  // Takes out, at any depth, what is not to be spared, and adds it to `dropped`.
  void Prune(Spare spare, std::vector<Node>& dropped);

  // A watched key's epoch rises whenever a child takes that name.
  unsigned long long WatchNameEpoch(const std::string& key);
  unsigned long long NameEpoch(const std::string& key) const;

 private:
  File& folder_;
  mutable std::recursive_mutex lock_;
  Map nodes_;
  std::map<std::string, unsigned long long> name_epochs_;
};
