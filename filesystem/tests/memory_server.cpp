/*
 * Plays a remote storage service held in memory, with switches that make it behave like different
 * kinds of server. The item map is keyed by path, and a second map leads from item numbers back to
 * paths. Most connector calls are recorded, checked against the set rules, carried out under the
 * mutex and checked once more, while reads and uploads run the same steps themselves, since they
 * move data in pieces. Changes made by tests as if from outside go to the registered sink; those
 * the connector makes are kept until a test asks for their echo.
 */
#include "filesystem/tests/memory_server.h"

#include <algorithm>
#include <utility>

#include "common/closed_folder.h"
#include "common/path.h"
#include "common/rfc3339.h"
#include "common/text.h"
#include "common/text_result.h"

namespace test {
namespace {

constexpr std::string_view kRootPath = "/share";
constexpr std::string_view kIdPrefix = "id-";
// Uploads arrive in pieces of at most 65536 bytes, and this size also decides when an upload meets
// the rules.
constexpr long long kPiece = 64 << 10;

// The root is the empty path, so its children get no leading slash: "" and "a" give "a", while "a"
// and "b" give "a/b".
std::string Join(const std::string& folder, const std::string& name) {
  return folder.empty() ? name : folder + "/" + name;
}

// Drops the root and the slash after it: "/share/a/b" loses 7 characters and leaves "a/b". The id
// "/share" has only 6, so the limit keeps substr from throwing and leaves the empty root path.
std::string PathInId(const std::string& id) {
  return id.substr(std::min(id.size(), kRootPath.size() + 1));
}

}  // namespace

MemoryServer::~MemoryServer() {  // These use the rest of this.
  Heal();
  // Destroying a future from std::async waits for its running task. Both lists are emptied here,
  // while the mutexes, items and sink that the tasks use still exist.
  cut_uploads_.clear();
  listings_.clear();
}

// ---- The items ----

std::string MemoryServer::IdFor(const std::string& path) const {
  // An id by number stays the same through a move, whereas both kinds made from the path change
  // with it. The item must exist here, or at() throws.
  if (!IdsArePaths()) return std::string(kIdPrefix) + std::to_string(items_.at(path).number);
  if (wrap_ids_) return "<" + path + ">";
  return std::string(kRootPath) + (path.empty() ? "" : "/" + path);
}

// Reverses IdFor and gives nothing for an id that leads to no present item. Callers hold mutex_.
std::optional<std::string> MemoryServer::Find(const std::string& id) const {
  if (IdsArePaths()) {
    if (!id.starts_with(wrap_ids_ ? "<" : kRootPath)) return std::nullopt;
    // Takes off both brackets: "<a/b>" has 5 characters, so 3 are kept from position 1, and "<>"
    // gives the root.
    const std::string path = wrap_ids_ ? id.substr(1, id.size() - 2) : PathInId(id);
    return items_.contains(path) ? std::optional(path) : std::nullopt;
  }
  if (!id.starts_with(kIdPrefix)) return std::nullopt;
  const auto known = paths_.find(ParseInteger(id.substr(kIdPrefix.size())).value_or(-1));
  return known == paths_.end() ? std::nullopt : std::optional(known->second);
}

// Rules and records need a path even for an id that leads nowhere, so this falls back on the path
// within the id, or on the id itself. It takes mutex_ on its own, so callers use it before they
// lock.
std::string MemoryServer::PathForRules(const std::string& id) const {
  std::lock_guard lock(mutex_);
  return Find(id).value_or(id.starts_with(kRootPath) ? PathInId(id) : id);
}

_FS_FILE_V2 MemoryServer::Describe(const std::string& path) const {
  const Item& item = items_.at(path);
  // SetFileTime picks its parser by the same feature, so that times are read in the form in which
  // they are told.
  const auto text = features_ & kFeatureLocalTimes ? AdjustOffsetForServerTime : TimeToRFC3339;
  _FS_FILE_V2 record;
  record.id = IdFor(path);
  record.attr = item.content ? kAttrFile : kAttrFolder;
  // Without the test for an empty path, an empty only_read_ would match the root.
  if (!path.empty() && path == only_read_) record.attr |= kAttrTakesNoChanges;
  record.size = item.content ? item.content->size() : 0;
  record.ctime = text(item.created);
  record.atime = text(item.accessed);
  record.mtime = text(item.modified);
  if (in_place_) record.ctime = record.atime = record.mtime;  // It tells no other.
  record.name = get_file_name(path);
  if (!path.empty()) record.parent = IdFor(ParentPath(path));
  return record;
}

// Adds the version to the description. With changes_tags_ set, the look itself raises the version,
// so an untouched item shows a different ctx each time when versions are compared.
_FS_FILE_V2 MemoryServer::LookUp(const std::string& path) {
  _FS_FILE_V2 record = Describe(path);
  if (changes_tags_) items_.at(path).version = ++last_version_;
  if (compares_versions_) record.ctx = std::to_string(items_.at(path).version);
  return record;
}

// Gives the path first, then all that lies below it in key order. These are copies, so callers can
// erase or rename items while they walk the list.
std::vector<std::string> MemoryServer::AtAndBelow(const std::string& path) const {
  std::vector<std::string> paths = {path};
  const std::string prefix = path.empty() ? "" : path + "/";
  // Keys with the same prefix lie together, so the first one without it ends the walk. Starting
  // from "a/" rather than "a" matters: "a-b" sorts between "a" and "a/b" and would end it too
  // early. For the root the prefix is empty, and upper_bound steps over the root itself.
  for (auto item = items_.upper_bound(prefix);
       item != items_.end() && item->first.starts_with(prefix); ++item) {
    paths.push_back(item->first);
  }
  return paths;
}

// Null content makes a folder. Missing parents are stored first, so each folder's change comes
// before those of its contents. Storing over an item keeps its number and creation time but moves
// its modified time on: two stores within second 100 give 100 and 101.
void MemoryServer::Store(const std::string& path, std::shared_ptr<const std::string> content,
                         Changes& changes) {
  if (!items_.contains(ParentPath(path))) Store(ParentPath(path), nullptr, changes);
  Item& item = items_[path];
  // A number of 0 marks an entry that the line above has just made.
  if (item.number == 0) {
    item.number = ++last_number_;
    item.created = time(nullptr) + clock_ahead_;
    paths_[item.number] = path;
  }
  item.content = std::move(content);
  item.version = ++last_version_;
  // Each version has a time of its own, or one of the same size would go unnoticed.
  item.accessed = item.modified = std::max(time(nullptr) + clock_ahead_, item.modified + 1);
  changes.push_back({false, Describe(path)});
}

void MemoryServer::Erase(const std::string& path, Changes& changes) {
  // Described before it goes, because the id and times are read from the item. One change stands
  // for everything below it as well.
  changes.push_back({true, Describe(path)});
  for (const std::string& gone : AtAndBelow(path)) {
    paths_.erase(items_.at(gone).number);
    items_.erase(gone);
  }
}

// Moves an item with all below it, replacing whatever has the target path and making missing
// parents. Numbers and times stay as they were.
void MemoryServer::Relocate(const std::string& from, const std::string& to, Changes& changes) {
  if (from == to) return;
  if (items_.contains(to)) Erase(to, changes);
  if (!items_.contains(ParentPath(to))) Store(ParentPath(to), nullptr, changes);
  // Where ids are paths, a move ends the old id, so it is told as a removal and an addition. With
  // numbers the addition alone shows the new place.
  if (IdsArePaths()) changes.push_back({true, Describe(from)});
  for (const std::string& path : AtAndBelow(from)) {
    auto item = items_.extract(path);
    // Renames the key within the extracted node, so the item itself is kept. Moving "a" to "x/b"
    // turns "a/c" into "x/b" plus "/c".
    paths_[item.mapped().number] = item.key() = to + path.substr(from.size());
    items_.insert(std::move(item));
  }
  changes.push_back({false, Describe(to)});
}

// ---- From outside ----

void MemoryServer::ChangeFromOutside(const std::function<void(Changes&)>& change) {
  // Gathered under the lock but reported after its release, so a sink that calls back into the
  // server does not find mutex_ held. With reporting_ off, these changes are dropped.
  Changes changes;
  {
    std::lock_guard lock(mutex_);
    change(changes);
  }
  if (reporting_) Report(changes);
}

void MemoryServer::Report(const Changes& changes) {
  // Held for the whole batch, so SetChangesCallback waits for a running report, and once it
  // returns the former sink gets no more calls.
  std::lock_guard lock(sink_mutex_);
  if (!sink_) return;
  for (const auto& [removed, record] : changes) {
    if (removed) {
      sink_->Removed(record.parent.c_str(), nullptr, ',', record.id.c_str(), record.name.c_str());
    } else {
      sink_->Added(record.parent.c_str(), &record);
    }
  }
}

void MemoryServer::Put(const std::string& path, const std::string& content) {
  ChangeFromOutside([&](Changes& c) { Store(path, std::make_shared<std::string>(content), c); });
}

// Swaps the content of an existing file without touching its times or version and without a
// report, so only the content, and perhaps the size, shows the change.
void MemoryServer::PutWithinTheSecond(const std::string& path, const std::string& content) {
  std::lock_guard lock(mutex_);
  items_.at(path).content = std::make_shared<std::string>(content);
}

void MemoryServer::PutDated(const std::string& path, const std::string& content, time_t modified) {
  ChangeFromOutside([&](Changes& changes) {
    Store(path, std::make_shared<std::string>(content), changes);
    items_.at(path).modified = modified;
    // Store described the item with the time it chose itself, so that record is replaced. It is
    // the last one because parents are added before it.
    changes.back() = {false, Describe(path)};
  });
}

void MemoryServer::MakeFolder(const std::string& path) {
  ChangeFromOutside([&](Changes& changes) { Store(path, nullptr, changes); });
}

void MemoryServer::Remove(const std::string& path) {
  ChangeFromOutside([&](Changes& changes) { Erase(path, changes); });
}

// The last key has nothing below it, so items go one at a time, contents before their folder. The
// root has the smallest key and is the one left.
void MemoryServer::Clear() {
  ChangeFromOutside([&](Changes& changes) {
    while (items_.size() > 1) Erase(std::string(items_.rbegin()->first), changes);
  });
}

void MemoryServer::MoveItem(const std::string& from, const std::string& to) {
  ChangeFromOutside([&](Changes& changes) { Relocate(from, to, changes); });
}

// Listings go on giving this snapshot for as long as the path exists, while GetFileInfo tells the
// current state.
void MemoryServer::ListAsOfNow(const std::string& path) {
  std::lock_guard lock(mutex_);
  listed_late_[path] = Describe(path);
}

// A feed of changes tells of each item as it is now, not of every state that it has been in.
void MemoryServer::EchoOwnChanges() {
  ChangeFromOutside([&](Changes& changes) {
    // Taking the list leaves an empty one, so each change is echoed once.
    for (const Change& own : std::exchange(own_changes_, {})) {
      if (const std::optional<std::string> path = Find(own.record.id)) {
        changes.push_back({false, Describe(*path)});
      } else {
        changes.push_back({true, own.record});
      }
    }
  });
}

// Folders are told by a slash at the end and empty content, so an empty file "a" differs from a
// folder "a/". The root is left out.
Tree MemoryServer::Content() const {
  std::lock_guard lock(mutex_);
  Tree tree;
  for (const auto& [path, item] : items_) {
    if (!path.empty()) tree[item.content ? path : path + "/"] = item.content ? *item.content : "";
  }
  return tree;
}

std::optional<std::string> MemoryServer::ContentOf(const std::string& path) const {
  std::lock_guard lock(mutex_);
  const auto item = items_.find(path);
  if (item == items_.end() || !item->second.content) return std::nullopt;
  return *item->second.content;
}

std::string MemoryServer::IdOf(const std::string& path) const {
  std::lock_guard lock(mutex_);
  return items_.contains(path) ? IdFor(path) : "";
}

time_t MemoryServer::TimeOf(const std::string& path) const {
  std::lock_guard lock(mutex_);
  return items_.at(path).modified;
}

// ---- The connector ----

AERROR MemoryServer::Perform(const Call& call, const std::function<AERROR()>& act) {
  // Recorded before the rules are asked, so a refused call still counts as made. Only act runs
  // under mutex_, and its failure skips After. The tests of result rely on SUCCESS being zero.
  Record(call);
  if (const AERROR result = Before(call)) return result;
  {
    std::lock_guard lock(mutex_);
    if (const AERROR result = act()) return result;
  }
  return After(call);
}

AERROR MemoryServer::GetQuota(unsigned long long* total, unsigned long long* used) {
  return Perform({Op::kQuota}, [&] {
    if (total) *total = total_;
    if (used) *used = used_;
    return AERROR::SUCCESS;
  });
}

AERROR MemoryServer::SetQuota(unsigned long long total, unsigned long long used) {
  std::lock_guard lock(mutex_);
  total_ = total;
  used_ = used;
  return AERROR::SUCCESS;
}

// The first match decides, so a server that reserves length is told as such even if it also writes
// in place. The text is a literal: callers must neither change nor free it.
AERROR MemoryServer::GetType(char** out) {
  *out = const_cast<char*>(reserves_length_                         ? "azure_file_storage"
                           : in_place_                              ? "ftp"
                           : hides_dot_names_ || compares_versions_ ? "dav"
                                                                    : "memory");
  return AERROR::SUCCESS;
}

AERROR MemoryServer::SetOpt(const char* key, const char* value) {
  std::lock_guard lock(mutex_);
  if (key == refused_option_) return AERROR::NOT_SUPPORTED;
  options_[key] = value;
  return AERROR::SUCCESS;
}

// An option that was never set looks the same as one set to empty text.
std::string MemoryServer::Option(const std::string& key) const {
  std::lock_guard lock(mutex_);
  return options_.contains(key) ? options_.at(key) : "";
}

AERROR MemoryServer::GetRootID(char* buf, int* len) { return CopyText(IdOf(""), buf, len); }

AERROR MemoryServer::SetChangesCallback(IFileChanges* sink) {
  std::lock_guard lock(sink_mutex_);
  sink_ = sink;
  return AERROR::SUCCESS;
}

AERROR MemoryServer::GetFileList(const char* id, IFileList* sink, char**) {
  // Read before Perform, because Option takes mutex_ itself.
  const bool in_background = Option("async_filelist") == "on";
  Changes children;
  const AERROR result = Perform({Op::kList, PathForRules(id)}, [&] {
    const std::optional<std::string> folder = Find(id);
    if (!folder) return AERROR::PATH_NOT_FOUND;
    for (const std::string& path : AtAndBelow(*folder)) {
      // AtAndBelow reaches all depths, and a listing shows only direct children.
      if (path == *folder || ParentPath(path) != *folder) continue;
      const auto late = listed_late_.find(path);
      _FS_FILE_V2 child = late == listed_late_.end() ? Describe(path) : late->second;
      if (hides_dot_names_ && child.name.starts_with('.')) continue;
      // Listed times can differ from those GetFileInfo tells. In "2024-05-06T10:20:30" characters
      // 17 and 18 are the seconds, so "30" becomes "00".
      if (const std::optional<int> hours = listed_hours_off_)
        child.ctime = child.atime = child.mtime =
            AdjustOffsetHoursAndMins(child.mtime, *hours, 0).replace(17, 2, "00");
      // Replaces the 9 characters from "T" on, such as "T10:20:30", and keeps the date and
      // whatever follows the time.
      if (lists_whole_days_) child.mtime.replace(child.mtime.find('T'), 9, "T23:59:00");
      children.push_back({false, std::move(child)});
    }
    return AERROR::SUCCESS;
  });
  if (result != AERROR::SUCCESS) return result;

  if (in_background) {
    std::lock_guard lock(mutex_);
    // Only finished listings are dropped, since destroying the future of a running one would wait
    // for it.
    listings_.remove_if([](const std::future<void>& listing) {
      return listing.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    });
    // The children go to the sink for changes instead of the one passed in, and the call returns
    // before they have arrived. The task has its own copy of them, as it can outlive this call.
    listings_.push_back(std::async(std::launch::async, [this, children] { Report(children); }));
  } else {
    for (const Change& child : children) sink->AddFile(&child.record);
  }
  return AERROR::SUCCESS;
}

AERROR MemoryServer::GetFileInfo(const char* id, _FS_FILE_V2* out, char**) {
  // Many connectors know without a question that there is a root.
  if (PathForRules(id).empty()) {
    // The root is answered outside Perform, so this look is neither recorded nor subject to rules.
    std::lock_guard lock(mutex_);
    *out = LookUp("");
    return AERROR::SUCCESS;
  }
  return Perform({Op::kInfo, PathForRules(id)}, [&] {
    const std::optional<std::string> path = Find(id);
    if (path) *out = LookUp(*path);
    return path ? AERROR::SUCCESS : AERROR::FILE_NOT_FOUND;
  });
}

// Where ids are real, a rename leaves the item in its folder whatever it is told.
AERROR MemoryServer::Rename(const char* id, const char* folder, _FS_FILE_V2* rec, char**) {
  return MoveOnServer(id, IdsArePaths() ? std::optional<std::string>(folder) : std::nullopt, rec);
}

AERROR MemoryServer::Move(const char* id, const char* folder, _FS_FILE_V2* rec, char**) {
  return MoveOnServer(id, folder, rec);
}

AERROR MemoryServer::MoveDir(const char* id, const char* folder, _FS_FILE_V2* rec, char**) {
  return MoveOnServer(id, folder, rec);
}

// Takes the new name and flags from rec and fills it with the moved item. Paths are worked out
// twice: first for the record and the rules, then under the lock, because items can change in
// between.
AERROR MemoryServer::MoveOnServer(const std::string& id,
                                  const std::optional<std::string>& folder_id, _FS_FILE_V2* rec) {
  const std::string source = PathForRules(id);
  const std::string target =
      Join(folder_id ? PathForRules(*folder_id) : ParentPath(source), rec->name);
  return Perform({Op::kMove, source, target}, [&] {
    const std::optional<std::string> from = Find(id);
    if (!from) return AERROR::FILE_NOT_FOUND;
    const std::optional<std::string> folder = folder_id ? Find(*folder_id) : ParentPath(*from);
    if (!folder) return AERROR::PATH_NOT_FOUND;
    const std::string to = Join(*folder, rec->name);
    // A folder cannot go into itself: "a" to "a/b" is refused. The added slash still lets "a"
    // become "ab".
    if (to.starts_with(*from + "/")) return AERROR::INVALID_NAME;
    const bool may_replace = moves_overwrite_ && !(rec->attr & kAttrMustBeNew);
    // A move to the same path passes this test, and Relocate then does nothing.
    if (to != *from && items_.contains(to) && !may_replace) return AERROR::ALREADY_EXISTS;
    Relocate(*from, to, own_changes_);
    // The change was noted before this new time, but EchoOwnChanges describes the item afresh and
    // so tells the right one.
    if (moves_give_new_times_) items_[to].modified = time(nullptr) + clock_ahead_;
    // A move between folders behaves like a copy here: everything below gets a new time as well.
    if (copies_to_folders_ && ParentPath(*from) != ParentPath(to)) {
      for (const std::string& path : AtAndBelow(to))
        items_[path].modified = time(nullptr) + clock_ahead_;
    }
    *rec = LookUp(to);
    return AERROR::SUCCESS;
  });
}

AERROR MemoryServer::CreateDirectory(const char* parent, _FS_FILE_V2* rec, char**) {
  return Perform({Op::kMakeDir, Join(PathForRules(parent), rec->name)}, [&] {
    const std::optional<std::string> folder = Find(parent);
    if (!folder) return AERROR::PATH_NOT_FOUND;
    const std::string path = Join(*folder, rec->name);
    if (items_.contains(path)) return AERROR::ALREADY_EXISTS;
    Store(path, nullptr, own_changes_);
    *rec = Describe(path);
    // Only the answer lacks times; the stored folder has them.
    if (assumes_times_) rec->ctime = rec->atime = rec->mtime = "";
    return AERROR::SUCCESS;
  });
}

AERROR MemoryServer::Delete(_FS_FILE_V2* rec, char**) {
  return Perform({Op::kDelete, PathForRules(rec->id)}, [&] {
    const std::optional<std::string> path = Find(rec->id);
    if (path) Erase(*path, own_changes_);
    return path ? AERROR::SUCCESS : AERROR::FILE_NOT_FOUND;
  });
}

AERROR MemoryServer::SetFileTime(const char* id, const char*, const char* atime, const char* mtime,
                                 _FS_FILE_V2* out, char**) {
  // Refused before Perform, so the call is not recorded.
  if (features_ & kFeatureServerTimes) return AERROR::NOT_SUPPORTED;
  const auto parse = features_ & kFeatureLocalTimes ? RFC3339ToTM : RFC3339ToLocalTM;
  return Perform({Op::kSetTime, PathForRules(id)}, [&] {
    const std::optional<std::string> path = Find(id);
    if (!path) return AERROR::FILE_NOT_FOUND;
    // An empty text leaves that time alone, so either can be set without the other. The version
    // does not change.
    if (*OrEmpty(atime)) items_[*path].accessed = parse(atime);
    if (*OrEmpty(mtime)) items_[*path].modified = parse(mtime);
    if (out) *out = Describe(*path);
    own_changes_.push_back({false, Describe(*path)});
    return AERROR::SUCCESS;
  });
}

// Does not use Perform, because the sink must be fed without mutex_ held. The shared content stays
// alive through the read even if another upload replaces it.
AERROR MemoryServer::Read(const char* id, long long offset, long long length,
                          std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char**) {
  const Call call = {Op::kRead, PathForRules(id)};
  Record(call);
  if (const AERROR result = Before(call, [&] { return !handle->IsOpened(); })) {
    return result == AERROR::CANCEL ? AERROR::READ_CANCELED : result;
  }
  Item item;
  std::string time;
  if (std::lock_guard lock(mutex_); const auto path = Find(id)) {
    item = items_[*path];
    time = Describe(*path).mtime;
  }
  std::shared_ptr<const std::string> content = item.content;
  // A missing item leaves the default one with no content, so it ends here just as a folder does.
  if (!content) return AERROR::FILE_NOT_FOUND;
  // A set page takes the place of any file's content, and the sizes and versions told below come
  // from it.
  if (const auto page = page_.load()) content = page;
  const bool tells_time = features_ & kFeatureStoredPathIds;
  if (tells_time && (!in_place_ || sink->WantsTime())) sink->FetchTime(time);
  // The version is the modified time, a hash of the content or empty text. In the last case it is
  // told only when the read reaches the end: 0 plus 100 does for 80 bytes.
  if (features_ & kFeatureReportsChanges) {
    sink->FetchVersion(std::ssize(*content), std::to_string(item.modified));
  } else if (tells_tags_) {
    sink->FetchVersion(std::ssize(*content), std::to_string(std::hash<std::string>()(*content)));
  } else if (offset + length >= std::ssize(*content)) {
    sink->FetchVersion(std::ssize(*content), "");
  }

  // A request past the end is cut short: offset 100 and length 50 of 120 bytes end at 120. One
  // that starts at the end delivers nothing and still succeeds if After allows it.
  const long long end = std::min<long long>(offset + length, content->size());
  for (; offset < end; offset += kFetchPieceSize) {
    if (!handle->IsOpened()) return AERROR::READ_CANCELED;
    const long piece = std::min(kFetchPieceSize, end - offset);
    bytes_read_ += piece;
    std::unique_lock lock(mutex_);
    const bool is_last = offset + piece == std::ssize(*content);
    // Taken under the lock so that it runs once, and only before the piece that ends the file. It
    // is called with the lock released, since it may change items through methods that lock.
    const auto overwrite = is_last ? std::exchange(overwrites_, nullptr) : nullptr;
    lock.unlock();
    if (overwrite) {
      overwrite();
      lock.lock();
      // The last piece comes from the new content after earlier ones came from the old, so the
      // reader gets a mixture.
      content = items_[call.path].content;
      lock.unlock();
    }
    if (const AERROR result = sink->FetchWrite(offset, content->data() + offset, piece, nullptr)) {
      return result;
    }
  }
  return After(call);
}

// A failed connection loses what has arrived: the data is emptied and the position goes back to 0.
// Other results leave both alone.
AERROR MemoryServer::MeetRules(const Call& call, const std::shared_ptr<_FS_HANDLE>& handle,
                               std::string& data, const IsCut& is_cut) {
  const AERROR result = Before(call, is_cut);
  if (result == AERROR::SERVER_CONNECT_FAILED) {
    data.clear();
    handle->position = 0;
  }
  return result;
}

// One that is larger than a piece meets the rules after the first.
AERROR MemoryServer::Receive(const Call& call, const std::shared_ptr<_FS_HANDLE>& handle,
                             ICacheIO* source, long long size, std::string& data) {
  const auto is_cut = [&] { return !handle->IsOpened(); };
  std::string piece(std::min(kPiece, size), '\0');
  // With 150 KiB the pieces are 64, 64 and 22 KiB, and the rules are met after the first. A short
  // read is fine, as the next one starts where the data ends. An empty file skips the loop.
  while (std::ssize(data) < size) {
    const bool is_first = data.empty();
    _READDATA read = {piece.data(), std::ssize(data), std::min(kPiece, size - std::ssize(data))};
    read.handle = handle;
    read.file_size = size;
    // A read that yields nothing also ends the upload, or the loop would never finish.
    if (is_cut() || source->Read(&read) != AERROR::SUCCESS || read.done == 0)
      return AERROR::UPLOAD_CANCELED;
    data.append(piece, 0, read.done);
    handle->position = data.size();
    if (handle->progress) handle->progress(size, data.size(), 0, handle->progress_context);
    if (!is_first || size <= kPiece) continue;
    const AERROR result = MeetRules(call, handle, data, is_cut);
    // Tested before the result, so a cut during the rules counts as a cancellation whatever they
    // answered.
    if (is_cut()) return AERROR::UPLOAD_CANCELED;
    if (result != AERROR::SUCCESS) return result;
  }
  return AERROR::SUCCESS;
}

AERROR MemoryServer::StoreUpload(const std::string& folder_id, std::string data, _FS_FILE_V2* rec,
                                 UPLOAD_FLAG flag) {
  std::lock_guard lock(mutex_);
  // A known number leads to the item wherever it now lies, and its content is replaced there under
  // its present name. Otherwise the name is joined to the folder.
  const bool by_id = !IdsArePaths() && !rec->id.empty();
  const std::optional<std::string> found = Find(by_id ? rec->id : folder_id);
  if (!found) return by_id ? AERROR::FILE_NOT_FOUND : AERROR::PATH_NOT_FOUND;
  const std::string path = by_id ? *found : Join(*found, rec->name);
  // With numbers a taken name is always refused, and rec gets the id of the item there. With paths
  // a file is replaced unless a new name was asked for, but a folder never is.
  if (!by_id && items_.contains(path) &&
      (!IdsArePaths() || flag == UPLOAD_FLAG::kNewName || !items_[path].content)) {
    if (!IdsArePaths()) rec->id = IdFor(path);
    return AERROR::ALREADY_EXISTS;
  }
  // The ctx is the version the caller last saw; if the item has another by now, it was changed in
  // between and is not overwritten.
  if (compares_versions_ && flag == UPLOAD_FLAG::kFileSystem && !rec->ctx.empty() &&
      items_.contains(path) && LookUp(path).ctx != rec->ctx)
    return AERROR::ALREADY_EXISTS;
  if (rewrite_) data = rewrite_(data);
  // With swallows_ set the upload reports success, yet the content stays as it was.
  if (!swallows_) Store(path, std::make_shared<std::string>(std::move(data)), own_changes_);
  *rec = LookUp(path);
  // Added after rec was filled, so the time told is a second behind: 100 is told and 101 is kept.
  items_.at(path).modified += assumes_times_;
  return AERROR::SUCCESS;
}

AERROR MemoryServer::Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle,
                            ICacheIO* source, _FS_FILE_V2* rec, UPLOAD_FLAG flag, char**) {
  const Call call = {Op::kUpload, Join(PathForRules(parent), rec->name)};
  std::unique_lock lock(mutex_);
  // Works for one upload only, which ends as pending without being recorded or read. It runs
  // unlocked so that it can change items itself.
  const std::function<void()> meanwhile = std::exchange(keeps_back_, nullptr);
  lock.unlock();
  if (meanwhile) {
    meanwhile();
    handle->position = _FS_HANDLE::kNothingStored;
    return AERROR::PENDING;
  }
  if (!handle->IsOpened()) return AERROR::UPLOAD_CANCELED;
  Record(call);
  _FS_FILE_V2 stored = *rec;
  const long long size = rec->size;
  // In place, the file is stored at the start and again at the end. With paths as ids, kNewName
  // would make the second store fail on the file from the first.
  if (flag == UPLOAD_FLAG::kNewName && in_place_) flag = UPLOAD_FLAG::kFileSystem;
  if (in_place_) {
    // The file is visible from the start, either empty or with its full length in zeros.
    const std::string beginning(reserves_length_ ? size : 0, '\0');
    if (const AERROR result = StoreUpload(parent, beginning, &stored, flag)) return result;
  }

  std::string data;
  const AERROR received = Receive(call, handle, source, size, data);
  if (received != AERROR::SUCCESS && !in_place_) return received;
  const bool is_sent = received == AERROR::SUCCESS;
  const auto is_cut = [&] { return handle->EndsTransfer(is_sent); };
  // What has all arrived is stored, whatever becomes of the connection; and where uploads write in
  // place, as it comes.
  const bool outlives_cut = is_sent && !in_place_;
  // This can outlive the call, so it copies what it needs, including the text behind parent.
  // is_cut refers to locals of this call, so a task that may outlive them gets an empty IsCut.
  const auto carry_out = [=, this, folder = std::string(parent)]() mutable {
    AERROR result = received;
    // Larger uploads have already met the rules in Receive.
    if (is_sent && size <= kPiece)
      result = MeetRules(call, handle, data, outlives_cut ? IsCut() : is_cut);
    if (result != AERROR::SUCCESS && !in_place_) return UploadOutcome{result, {}};
    // Fills what did not arrive with zeros, so the file keeps its reserved length.
    if (reserves_length_) data.resize(size);
    const AERROR written = StoreUpload(folder, std::move(data), &stored, flag);
    if (written == AERROR::ALREADY_EXISTS) handle->position = _FS_HANDLE::kNothingStored;
    // A failed transfer is told even when the part that arrived was stored.
    return UploadOutcome{result == AERROR::SUCCESS ? written : result, stored};
  };
  auto server = std::async(outlives_cut ? std::launch::async : std::launch::deferred, carry_out);
  // A deferred task never reports a timeout, so the loop ends at once and get() runs it on this
  // thread. Only the one in the background is polled.
  while (server.wait_for(std::chrono::milliseconds(1)) == std::future_status::timeout) {
    if (!is_cut()) continue;
    lock.lock();
    // Kept rather than destroyed, which would wait for it here. The caller hears of a cancellation
    // while the file may still be stored.
    cut_uploads_.push_back(std::move(server));
    return AERROR::UPLOAD_CANCELED;
  }
  UploadOutcome outcome = server.get();
  if (outcome.result == AERROR::ALREADY_EXISTS) rec->id = outcome.stored.id;
  // After can still fail an upload that is already stored; rec then keeps what the caller passed
  // in.
  if (outcome.result == AERROR::SUCCESS) outcome.result = After(call, is_cut);
  if (outcome.result == AERROR::SUCCESS) *rec = std::move(outcome.stored);
  return outcome.result;
}

}  // namespace test
