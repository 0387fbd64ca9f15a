// The files of a fake service, in memory, with a log of every change.
#pragma once

#include <cstdint>
#include <ctime>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace fake {

struct Item {
  std::string id;
  std::string parent;  // empty for the root
  std::string name;
  bool folder = false;
  std::shared_ptr<const std::string> bytes = std::make_shared<const std::string>();
  std::time_t created = 0;
  std::time_t modified = 0;
  std::int64_t revision = 0;                      // grows with each new content
  std::map<std::string, std::string> extra = {};  // whatever else a service keeps

  const std::string& content() const { return *bytes; }
  std::int64_t size() const { return static_cast<std::int64_t>(bytes->size()); }
};

struct Change {
  enum class Kind { kCreated, kWritten, kEdited, kMoved, kRemoved };

  std::int64_t position;  // the log's position after this change; the first is 1
  Kind kind;
  Item item;  // after the change; a removed one as it last was. Only the top of a folder is logged
  std::string path;
  std::string old_parent = {};  // of a moved item
  std::string old_path = {};
};

// Paths are "/a/b" (the first "/" may be left out); the root's is "". Every call is thread-safe,
// and items are handed out as copies. An unknown id throws std::out_of_range, unless the result is
// optional. Nothing here refuses a name that is taken: services differ, so their modules decide.
class Tree {
 public:
  enum class Names { kExact, kAnyCapitals };
  static constexpr size_t kAll = SIZE_MAX;

  explicit Tree(std::string root_id, Names names);

  const std::string& root_id() const { return root_id_; }

  // By id, for service modules.
  std::optional<Item> Get(const std::string& id) const;
  std::optional<Item> Child(const std::string& parent, const std::string& name) const;
  std::vector<Item> Children(const std::string& id) const;   // in name order
  std::vector<Item> Below(const std::string& id) const;      // any depth, parents first
  std::vector<Item> Ancestors(const std::string& id) const;  // from the root down to the parent
  bool IsWithin(const std::string& id, const std::string& folder) const;  // or the folder itself
  std::string PathOf(const std::string& id) const;
  std::string NewId();  // decimal digits
  // An empty `id` stands for a new one.
  Item AddFolder(const std::string& parent, const std::string& name, const std::string& id = "");
  Item AddFile(const std::string& parent, const std::string& name, std::string content,
               const std::string& id = "");
  Item Write(const std::string& id, std::string content);
  // In place, so that a large file that arrives in ranges is not kept once for each. Every copy of
  // the item that shares its content sees the new bytes.
  Item WriteAt(const std::string& id, size_t offset, const std::string& bytes);
  Item Edit(const std::string& id, const std::function<void(Item&)>& edit);  // times and `extra`
  Item Move(const std::string& id, const std::string& parent, const std::string& name);
  Item Copy(const std::string& id, const std::string& parent, const std::string& name);
  void Remove(const std::string& id);  // with everything in it

  // By path, for tests that act behind the drive's back, and for services that know no ids.
  std::optional<Item> Find(const std::string& path) const;
  std::string IdOf(const std::string& path) const { return Find(path).value().id; }
  Item Put(const std::string& path, std::string content);  // makes missing folders; overwrites
  Item PutFolder(const std::string& path);
  Item MovePath(const std::string& from, const std::string& to);
  void RemovePath(const std::string& path) { Remove(IdOf(path)); }
  std::optional<std::string> ContentOf(const std::string& path) const;
  std::vector<std::string> Paths() const;  // of everything, parents first; folders end in "/"

  std::int64_t Position() const;
  std::vector<Change> ChangesAfter(std::int64_t position, size_t limit = kAll) const;
  // Called after each change, with the lock held.
  void OnChange(std::function<void()> listener);

  // Held while a request is handled. Hold it to make several changes appear as one.
  [[nodiscard]] std::unique_lock<std::recursive_mutex> Lock() const {
    return std::unique_lock(mutex_);
  }

 private:
  using Entry = std::pair<std::string, std::string>;  // comparable name, id

  Entry EntryOf(const std::string& name, const std::string& id) const;
  Item Add(Item item);
  void Log(Change::Kind kind, const Item& item, std::string old_parent = "",
           std::string old_path = "");

  const std::string root_id_;
  const Names names_;
  mutable std::recursive_mutex mutex_;
  std::map<std::string, Item> items_;
  std::map<std::string, std::set<Entry>> entries_;  // by folder id
  std::vector<Change> log_;
  std::vector<std::function<void()>> listeners_;
  std::int64_t last_id_ = 1000;
  std::int64_t last_revision_ = 0;
};

// "/a/b/c" gives "/a/b" and "c".
std::pair<std::string, std::string> SplitPath(const std::string& path);

}  // namespace fake
