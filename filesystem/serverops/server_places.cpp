#include "filesystem/serverops/server_places.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <ranges>

#include "common/records.h"
#include "common/rfc3339.h"
#include "filesystem/serverops/path_op_chain.h"
#include "filesystem/serverops/server_op.h"

namespace {

constexpr size_t kMostVersions = 4;
constexpr int kMostEnds = 4;  // Of contents at one place.
constexpr std::chrono::seconds kBetweenSweeps{1};

void Append(std::vector<FileVersion>& versions, FileVersion version) {
  if (versions.size() >= kMostVersions) versions.erase(versions.begin());
  versions.push_back(std::move(version));
}

// Of files older than half a year many servers list only the day, which the record has as its last
// minute. The server's time zone may be an hour off then. What is saved today never matches.
bool IsOfListedDay(const std::string& found, const std::string& listed) {
  constexpr time_t kHour = 60 * 60, kDay = 24 * kHour, kSurelyOlder = 100 * kDay;
  const auto time = ParseRFC3339(found), end = ParseRFC3339(listed);
  return time && end && *end < ::time(nullptr) - kSurelyOlder &&
         std::abs(*time - (*end - kDay / 2)) <= kDay / 2 + kHour;
}

}  // namespace

bool ServerCopy::IsKnown(const _FS_FILE_V2& found) const {
  if (found.attr & kAttrFolder) return false;
  return std::ranges::any_of(versions, [&](FileVersion known) {
    // What the server tells no time of is known only by its content.
    if (found.mtime.empty() && !known.mtime.empty()) return false;
    if (landed) known.is_assumed = false;  // Its content tells more.
    return known.Matches({found.size, found.mtime}) ||
           (known.is_rounded && known.size == found.size &&
            IsOfListedDay(found.mtime, known.mtime));
  });
}

Whose ServerCopy::WhoseIs(IProtocol_V2& protocol, const std::string& id, const _FS_FILE_V2& found,
                          const std::shared_ptr<_FS_HANDLE>& handle, unsigned long long* whole,
                          ReadBack extent) const {
  *whole = 0;
  if (found.attr & kAttrFolder) return Whose::kOthers;
  bool is_whole = false;
  if (landed && landed->size() == found.size) {
    const Whose whose = landed->Compare(protocol, id, found.size, handle, &is_whole, extent);
    *whole = is_whole ? landed->version() : 0;
    // Nothing of it is missing, so zeros are somebody else's.
    if (is_whole || whose == Whose::kUnknown || whose == Whose::kUndecided) return whose;
  }
  return SentContent::CompareAny(sent, protocol, id, found.size, handle, whole, extent);
}

bool ServerCopy::HasSent(unsigned long long except) const {
  return std::ranges::any_of(sent, [&](const SentContent& content) {
    return content.length() > 0 && content.version() != except;
  });
}

bool ServerCopy::HasSentMore(unsigned long long version, const _FS_FILE_V2& found) const {
  return std::ranges::any_of(sent, [&](const SentContent& content) {
    return content.version() == version && content.length() > found.size;
  });
}

ServerPlaces& ServerPlaces::Instance() {
  static auto* const places = new ServerPlaces;  // Jobs may still run while the process exits.
  return *places;
}

ServerPlaces::Key ServerPlaces::KeyOf(const IProtocol_V2& server, const std::string& place) {
  return {&server, PathOpChain::MakeKey("", place)};
}

ServerCopy& ServerPlaces::NoteLocked(const IProtocol_V2& server, const std::string& place) {
  ServerCopy& known = places_[KeyOf(server, place)];
  known.noted_at = platform::Now();
  return known;
}

bool ServerPlaces::IsEmpty() const {
  std::lock_guard lock(lock_);
  const platform::TimePoint now = platform::Now();
  // Thousands may wait for their deletes, or have landed one after another.
  if (now < next_sweep_) return places_.empty();
  next_sweep_ = now + kBetweenSweeps;
  std::erase_if(places_, [&](const auto& entry) {
    const ServerCopy& copy = entry.second;
    const bool is_settled = copy.noted_at == platform::TimePoint();
    return is_settled && std::max(copy.late_until, copy.landed_until) <= now;
  });
  return places_.empty();
}

ServerCopy ServerPlaces::KnownAt(const IProtocol_V2& server, const std::string& place) const {
  if (IsEmpty()) return {};
  const Key key = KeyOf(server, place);
  std::lock_guard lock(lock_);
  const auto found = places_.find(key);
  return found == places_.end() ? ServerCopy() : found->second;
}

Whose ServerPlaces::CheckDelete(IProtocol_V2& server, const _FS_FILE_V2& item,
                                const _FS_FILE_V2& found, Spared spared,
                                const std::shared_ptr<_FS_HANDLE>& handle, ReadBack extent) {
  ServerCopy known = KnownAt(server, item.id);
  known.versions.push_back({item.size, item.mtime});
  if (spared != Spared::kOthersWork) known.landed.reset();  // It is no upload's rest.
  if (spared == Spared::kOthersWork && known.IsKnown(found)) return Whose::kOurs;
  handle->context = item.ctx;
  unsigned long long whole = 0;
  _FS_FILE_V2 copy = found;
  const Whose whose = JudgeContent(server, item.id, &copy, [&] {
    return known.WhoseIs(server, item.id, copy, handle, &whole, extent);
  });
  if (whose == Whose::kOthers) {
    std::lock_guard lock(lock_);
    ServerCopy& place = NoteLocked(server, item.id);
    place.may_be_taken = true;
    place.is_spared |= spared == Spared::kOthersWork;
    return spared == Spared::kOthersWork ? whose : Whose::kToStay;
  }
  return spared == Spared::kAllButPartsSent && whole ? Whose::kToStay : whose;
}

void ServerPlaces::NoteSent(const IProtocol_V2& server, const std::string& place, SentContent sent,
                            bool may_come_late) {
  std::lock_guard lock(lock_);
  ServerCopy& copy = NoteLocked(server, place);
  if (may_come_late) copy.late_until = platform::Now() + kLateWrites;
  std::vector<SentContent>& known = copy.sent;
  const auto is_same = [&](const SentContent& other) { return other.version() == sent.version(); };
  auto former = std::ranges::find_if(known, is_same);  // The longest stands first.
  if (former != known.end() && sent.length() < former->length()) {
    if (sent.length() == 0) return;  // It has left the file empty, or as it was.
    ++former;
  }
  known.erase(std::remove_if(former, known.end(), is_same), known.end());
  known.push_back(std::move(sent));
  // Where a part may be left, it is of one of the last.
  int ends = 0;
  for (SentContent& content : known | std::views::reverse) {
    if (content.HasEnd() && ++ends > kMostEnds) content.DropEnd();
  }
}

void ServerPlaces::NoteLanded(const IProtocol_V2& server, const std::string& place) {
  const ServerCopy known = KnownAt(server, place);
  Settle(server, place);
  if (known.sent.empty()) return;
  const Key key = KeyOf(server, place);
  std::lock_guard lock(lock_);
  ServerCopy& copy = places_[key];
  copy.landed = known.sent.back();
  // Thousands of files may be copied that nobody opens again. An open looks at the server anyway
  // once the record is some seconds old.
  copy.landed_until = platform::Now() + kLandedKept;
}

void ServerPlaces::NoteVersion(const IProtocol_V2& server, const std::string& place,
                               FileVersion version) {
  std::lock_guard lock(lock_);
  std::vector<FileVersion>& known = NoteLocked(server, place).versions;
  const bool is_new = std::ranges::none_of(known, [&](const FileVersion& other) {
    return other.size == version.size && other.mtime == version.mtime;
  });
  if (is_new) Append(known, std::move(version));
}

void ServerPlaces::NoteMayBeTaken(const IProtocol_V2& server, const std::string& place) {
  std::lock_guard lock(lock_);
  NoteLocked(server, place).may_be_taken = true;
}

void ServerPlaces::NoteOpened(const IProtocol_V2& server, const std::string& place) {
  if (IsEmpty()) return;
  const Key key = KeyOf(server, place);
  std::lock_guard lock(lock_);
  if (const auto known = places_.find(key); known != places_.end()) known->second.is_spared = false;
}

void ServerPlaces::Settle(const IProtocol_V2& server, const std::string& place,
                          platform::TimePoint asked) {
  if (IsEmpty()) return;
  const Key key = KeyOf(server, place);
  std::lock_guard lock(lock_);
  const auto known = places_.find(key);
  if (known == places_.end() || known->second.noted_at >= asked) return;
  if (platform::Now() >= known->second.late_until) {
    places_.erase(known);
  } else {
    ServerCopy& copy = known->second;
    copy = {.sent = std::move(copy.sent), .late_until = copy.late_until};
  }
}

void ServerPlaces::Move(const IProtocol_V2& server, const std::string& from, const std::string& to,
                        const std::string* time) {
  if (IsEmpty()) return;
  const Key source = KeyOf(server, from), target = KeyOf(server, to);
  std::lock_guard lock(lock_);
  // A save may have gone over the item already, and wait for this: then its versions are known
  // there.
  decltype(places_)::node_type former;
  if (source != target) former = places_.extract(target);
  std::vector<decltype(places_)::node_type> moved;
  for (auto entry = places_.lower_bound(source); entry != places_.end() &&
                                                 entry->first.first == source.first &&
                                                 entry->first.second.starts_with(source.second);) {
    const auto next = std::next(entry);
    const std::string below = entry->first.second.substr(source.second.size());
    if (below.empty() || below.starts_with('/')) {
      moved.push_back(places_.extract(entry));
      moved.back().key().second = target.second + below;
      for (FileVersion& version : moved.back().mapped().versions) {
        if (time) version.mtime = below.empty() ? *time : "";
      }
    }
    entry = next;
  }
  for (auto& entry : moved) places_.insert(std::move(entry));
  if (!former || former.mapped().versions.empty()) return;
  ServerCopy& copy = places_.try_emplace(target).first->second;
  copy.noted_at = platform::Now();
  for (FileVersion& version : former.mapped().versions) Append(copy.versions, std::move(version));
}

void ServerPlaces::Forget(const IProtocol_V2& server) {
  std::lock_guard lock(lock_);
  std::erase_if(places_, [&](const auto& entry) { return entry.first.first == &server; });
}
