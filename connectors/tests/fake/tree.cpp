#include "connectors/tests/fake/tree.h"

#include <unicode/uchar.h>
#include <unicode/unistr.h>

#include <algorithm>
#include <sstream>

#include "connectors/tests/fake/message.h"

namespace fake {

std::pair<std::string, std::string> SplitPath(const std::string& path) {
  const size_t slash = path.rfind('/');
  if (slash == std::string::npos) return {"", path};
  return {path.substr(0, slash), path.substr(slash + 1)};
}

namespace {

// By letters, as file systems do it. Both σ and ς have the capital Σ.
std::string Capitals(const std::string& name) {
  const icu::UnicodeString letters = icu::UnicodeString::fromUTF8(name);
  icu::UnicodeString capitals;
  for (int32_t i = 0; i < letters.length(); i = letters.moveIndex32(i, 1)) {
    capitals.append(u_toupper(letters.char32At(i)));
  }
  std::string result;
  return capitals.toUTF8String(result);
}

}  // namespace

Tree::Tree(std::string root_id, Names names) : root_id_(std::move(root_id)), names_(names) {
  const std::time_t now = std::time(nullptr);
  items_[root_id_] = {
      .id = root_id_, .parent = "", .name = "", .folder = true, .created = now, .modified = now};
  entries_[root_id_];
}

std::optional<Item> Tree::Get(const std::string& id) const {
  const auto lock = Lock();
  const auto found = items_.find(id);
  if (found == items_.end()) return std::nullopt;
  return found->second;
}

std::optional<Item> Tree::Child(const std::string& parent, const std::string& name) const {
  const auto lock = Lock();
  const auto entries = entries_.find(parent);
  if (entries == entries_.end()) return std::nullopt;
  const Entry wanted = EntryOf(name, "");
  const auto found = entries->second.lower_bound(wanted);
  if (found == entries->second.end() || found->first != wanted.first) return std::nullopt;
  return items_.at(found->second);
}

std::vector<Item> Tree::Children(const std::string& id) const {
  const auto lock = Lock();
  std::vector<Item> children;
  for (const Entry& entry : entries_.at(id)) children.push_back(items_.at(entry.second));
  return children;
}

std::vector<Item> Tree::Below(const std::string& id) const {
  const auto lock = Lock();
  std::vector<Item> all;
  for (const Item& child : Children(id)) {
    all.push_back(child);
    std::ranges::move(Below(child.id), std::back_inserter(all));
  }
  return all;
}

std::vector<Item> Tree::Ancestors(const std::string& id) const {
  const auto lock = Lock();
  std::vector<Item> ancestors;
  for (std::string at = items_.at(id).parent; !at.empty(); at = items_.at(at).parent) {
    ancestors.insert(ancestors.begin(), items_.at(at));
  }
  return ancestors;
}

bool Tree::IsWithin(const std::string& id, const std::string& folder) const {
  return id == folder ||
         std::ranges::any_of(Ancestors(id), [&](const Item& above) { return above.id == folder; });
}

std::string Tree::PathOf(const std::string& id) const {
  const auto lock = Lock();
  const Item& item = items_.at(id);
  return item.parent.empty() ? "" : PathOf(item.parent) + "/" + item.name;
}

std::string Tree::NewId() {
  const auto lock = Lock();
  return std::to_string(++last_id_);
}

Item Tree::AddFolder(const std::string& parent, const std::string& name, const std::string& id) {
  return Add({.id = id, .parent = parent, .name = name, .folder = true});
}

Item Tree::AddFile(const std::string& parent, const std::string& name, std::string content,
                   const std::string& id) {
  return Add({.id = id,
              .parent = parent,
              .name = name,
              .bytes = std::make_shared<std::string>(std::move(content))});
}

Item Tree::Write(const std::string& id, std::string content) {
  const auto lock = Lock();
  Item& item = items_.at(id);
  item.bytes = std::make_shared<std::string>(std::move(content));
  item.modified = std::time(nullptr);
  item.revision = ++last_revision_;
  Log(Change::Kind::kWritten, item);
  return item;
}

Item Tree::WriteAt(const std::string& id, size_t offset, const std::string& bytes) {
  return Edit(id, [&](Item& item) {
    std::const_pointer_cast<std::string>(item.bytes)->replace(offset, bytes.size(), bytes);
    item.modified = std::time(nullptr);
    item.revision = ++last_revision_;
  });
}

Item Tree::Edit(const std::string& id, const std::function<void(Item&)>& edit) {
  const auto lock = Lock();
  Item& item = items_.at(id);
  edit(item);
  Log(Change::Kind::kEdited, item);
  return item;
}

Item Tree::Move(const std::string& id, const std::string& parent, const std::string& name) {
  const auto lock = Lock();
  Item& item = items_.at(id);
  std::set<Entry>& target = entries_.at(parent);
  const std::string old_parent = item.parent;
  const std::string old_path = PathOf(id);
  entries_.at(old_parent).erase(EntryOf(item.name, id));
  target.insert(EntryOf(name, id));
  item.parent = parent;
  item.name = name;
  Log(Change::Kind::kMoved, item, old_parent, old_path);
  return item;
}

Item Tree::Copy(const std::string& id, const std::string& parent, const std::string& name) {
  const auto lock = Lock();
  const std::vector<Item> children = Children(id);
  Item copy = items_.at(id);
  copy.id.clear();
  copy.parent = parent;
  copy.name = name;
  copy = Add(copy);
  for (const Item& child : children) Copy(child.id, copy.id, child.name);
  return copy;
}

void Tree::Remove(const std::string& id) {
  const auto lock = Lock();
  const Item item = items_.at(id);
  Log(Change::Kind::kRemoved, item);
  std::vector<Item> gone = Below(id);
  gone.push_back(item);
  entries_.at(item.parent).erase(EntryOf(item.name, item.id));
  for (const Item& each : gone) {
    items_.erase(each.id);
    entries_.erase(each.id);
  }
}

std::optional<Item> Tree::Find(const std::string& path) const {
  const auto lock = Lock();
  std::optional<Item> item = Get(root_id_);
  std::istringstream names(path);
  for (std::string name; item && std::getline(names, name, '/');) {
    if (!name.empty()) item = Child(item->id, name);
  }
  return item;
}

Item Tree::Put(const std::string& path, std::string content) {
  const auto lock = Lock();
  if (const auto existing = Find(path)) return Write(existing->id, std::move(content));
  const auto [folder, name] = SplitPath(path);
  return AddFile(PutFolder(folder).id, name, std::move(content));
}

Item Tree::PutFolder(const std::string& path) {
  const auto lock = Lock();
  if (const auto existing = Find(path)) return *existing;
  const auto [folder, name] = SplitPath(path);
  return name.empty() ? PutFolder(folder) : AddFolder(PutFolder(folder).id, name);
}

Item Tree::MovePath(const std::string& from, const std::string& to) {
  const auto lock = Lock();
  const auto [folder, name] = SplitPath(to);
  return Move(IdOf(from), PutFolder(folder).id, name);
}

std::optional<std::string> Tree::ContentOf(const std::string& path) const {
  const auto lock = Lock();
  const auto item = Find(path);
  if (!item || item->folder) return std::nullopt;
  return item->content();
}

std::vector<std::string> Tree::Paths() const {
  const auto lock = Lock();
  std::vector<std::string> paths;
  for (const Item& item : Below(root_id_))
    paths.push_back(PathOf(item.id) + (item.folder ? "/" : ""));
  return paths;
}

std::int64_t Tree::Position() const {
  const auto lock = Lock();
  return std::ssize(log_);
}

std::vector<Change> Tree::ChangesAfter(std::int64_t position, size_t limit) const {
  const auto lock = Lock();
  const size_t first = std::min(static_cast<size_t>(position), log_.size());
  const auto begin = log_.begin() + static_cast<std::ptrdiff_t>(first);
  return {begin, begin + static_cast<std::ptrdiff_t>(std::min(limit, log_.size() - first))};
}

void Tree::OnChange(std::function<void()> listener) {
  const auto lock = Lock();
  listeners_.push_back(std::move(listener));
}

Tree::Entry Tree::EntryOf(const std::string& name, const std::string& id) const {
  return {names_ == Names::kExact ? name : Capitals(name), id};
}

Item Tree::Add(Item item) {
  const auto lock = Lock();
  if (item.id.empty()) item.id = NewId();
  item.created = item.modified = std::time(nullptr);
  item.revision = ++last_revision_;
  entries_.at(item.parent).insert(EntryOf(item.name, item.id));
  entries_[item.id];
  items_[item.id] = item;
  Log(Change::Kind::kCreated, item);
  return item;
}

void Tree::Log(Change::Kind kind, const Item& item, std::string old_parent, std::string old_path) {
  log_.push_back(
      {Position() + 1, kind, item, PathOf(item.id), std::move(old_parent), std::move(old_path)});
  for (const auto& listener : listeners_) listener();
}

}  // namespace fake
