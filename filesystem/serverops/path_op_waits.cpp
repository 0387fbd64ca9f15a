// Who waits for operations of the PathOpChain, or asks about them.
#include <algorithm>

#include "common/log.h"
#include "filesystem/base/folder_request.h"
#include "filesystem/base/interruptible_wait.h"
#include "filesystem/serverops/pending_path_op.h"
#include "filesystem/serverops/server_return.h"
#include "platform/clock.h"

namespace {

using Kind = PendingPathOp::Kind;
using Stage = PendingPathOp::Stage;

constexpr unsigned long long kGiveUpCheckMs = 50;

}  // namespace

bool PathOpChain::Wait(std::unique_lock<std::mutex>& lock, unsigned long long max_ms,
                       const std::function<bool()>& done) {
  const std::chrono::milliseconds limit(std::min<unsigned long long>(max_ms, kNoTimeLimit.count()));
  return done() || WaitInterruptibly(completed_, lock, limit, done) == WaitResult::kDone;
}

// The same, but when `awaited` finds what waits for the server, that is asked at once, and this
// waits no longer than for its answer. Nor does who keeps a folder from others wait for long while
// a busy server lets nothing through.
bool PathOpChain::WaitUnlessSilent(std::unique_lock<std::mutex>& lock, unsigned long long max_ms,
                                   const std::function<bool()>& done,
                                   const std::function<Entry()>& awaited,
                                   const std::function<bool()>& give_up) {
  const platform::TimePoint begun = platform::Now();
  const auto patient_since = platform::AwakeClock::now();
  bool gives_up = false;
  for (unsigned long long left = max_ms; left > 0 && !gives_up;
       left -= std::min(left, kGiveUpCheckMs)) {
    if (Wait(lock, std::min(left, kGiveUpCheckMs), done)) return true;
    const Entry silent = awaiting_server_ > 0 ? awaited() : nullptr;
    const auto stands_still = platform::AwakeClock::now() - std::max(patient_since, moved_on_);
    const bool is_vain = running_ > 0 && stands_still >= ServerReturn::Limit(Patience().busy);
    lock.unlock();
    if (is_vain) FolderRequest::GiveUp();
    gives_up =
        IsWaitInterrupted() || (give_up && give_up()) || (silent && StaysSilent(*silent, begun));
    lock.lock();
  }
  return false;
}

bool PathOpChain::WaitReady(const Entry& entry, unsigned long long max_ms,
                            const std::function<bool()>& give_up) {
  if (!entry) return true;
  const auto is_ready = [&] { return entry->stage != Stage::kWaiting; };
  const platform::TimePoint begun = platform::Now();
  std::unique_lock lock(mutex_);
  if (is_ready()) return true;
  TS_LOG(DEBUG, kLogFileSystem,
         "%s: upload on %s waits for an earlier server op on the same path (<= %llums)", __func__,
         entry->path.c_str(), max_ms);
  const auto earlier = [&] { return FindSilentLocked(entry->keys); };
  if (WaitUnlessSilent(lock, max_ms, is_ready, earlier, give_up)) return true;
  lock.unlock();
  if (IsRequestInterrupted() || (give_up && give_up())) return false;
  TS_LOG(ERROR, kLogFileSystem,
         "%s: TIMED OUT after %lldms waiting for an earlier server op on %s -- not sending (#141)",
         __func__, static_cast<long long>((platform::Now() - begun) / std::chrono::milliseconds(1)),
         entry->path.c_str());
  return false;
}

PathOpChain::Entry PathOpChain::FindSilentLocked(const std::vector<std::string>& keys) const {
  for (const std::string& key : keys) {
    const auto line = lines_.find(key);
    if (line != lines_.end() && line->second.front()->awaits_server) return line->second.front();
  }
  return nullptr;
}

// Whether the server has been asked since, in vain; else it is asked now.
bool PathOpChain::StaysSilent(const PendingPathOp& entry, platform::TimePoint since) {
  const std::shared_ptr<IProtocol_V2> server = entry.server.lock();
  if (!server) return false;
  if (ServerReturn::Instance().WasSilentSince(*server, since)) return true;
  ServerReturn::Instance().AskNow(*server);
  return false;
}

Moment PathOpChain::AskedAt(const Entry& entry) { return entry ? entry->asked : Moment(); }

bool PathOpChain::WaitIdle(unsigned long long max_ms) {
  std::unique_lock lock(mutex_);
  return Wait(lock, max_ms, [this] { return IsIdleLocked(); });
}

bool PathOpChain::IsIdleLocked() const {
  if (awaiting_server_ == 0) return pending_ == 0;
  return std::ranges::all_of(lines_, [this](const auto& line) {
    return std::ranges::all_of(line.second, [this](const Entry& entry) {
      return entry->IsCallerRun() || FindSilentLocked(entry->keys);
    });
  });
}

bool PathOpChain::IsHeldUp(const std::string& scope, const std::string& path,
                           platform::TimePoint since) {
  std::unique_lock lock(mutex_);
  if (awaiting_server_ == 0) return false;
  const Entry awaiting = FindSilentLocked({MakeKey(scope, path)});
  lock.unlock();
  return awaiting && StaysSilent(*awaiting, since);
}

// All keys below the folder begin with it.
std::string PathOpChain::KeyPrefixOf(const std::string& scope, const std::string& folder) {
  std::string prefix = MakeKey(scope, folder);
  if (prefix != MakeKey(scope, "")) prefix += '/';
  return prefix;
}

// False while anything is pending below the folder, or when its delete has been taken back.
bool PathOpChain::BeginFolderDelete(const std::string& scope, PendingPathOp& entry) {
  const std::string prefix = KeyPrefixOf(scope, entry.path);
  std::lock_guard lock(mutex_);
  const auto line = lines_.lower_bound(prefix);
  if (entry.told || (line != lines_.end() && line->first.starts_with(prefix))) return false;
  entry.undelete = nullptr;
  return true;
}

bool PathOpChain::WaitUnder(const std::string& scope, const std::string& folder,
                            unsigned long long max_ms) {
  const std::string prefix = KeyPrefixOf(scope, folder);
  const auto below = [&](auto line) {
    return line != lines_.end() && line->first.starts_with(prefix);
  };

  std::unique_lock lock(mutex_);
  int count = 0;
  for (auto line = lines_.lower_bound(prefix); below(line); ++line) ++count;
  if (count == 0) return true;
  TS_LOG(DEBUG, kLogFileSystem, "B-PATHOP DIR-WAIT %d op(s) under %s", count, folder.c_str());
  const auto is_free = [&] { return !below(lines_.lower_bound(prefix)); };
  const auto find_silent = [&]() -> Entry {
    for (auto line = lines_.lower_bound(prefix); below(line); ++line) {
      if (line->second.front()->awaits_server) return line->second.front();
    }
    return nullptr;
  };
  return WaitUnlessSilent(lock, max_ms, is_free, find_silent);
}

bool PathOpChain::ClearUnder(const std::string& scope, const std::string& folder,
                             const std::string& target, unsigned long long grace_ms,
                             unsigned long long max_ms) {
  const std::string prefix = KeyPrefixOf(scope, folder);
  std::unique_lock lock(mutex_);
  // Where only its capitals change the old keys would go on holding it up.
  const bool stays = KeyPrefixOf(scope, target) == prefix;
  const auto clearing = clearing_.emplace(prefix, stays ? "" : target);
  lock.unlock();
  bool is_clear = WaitUnder(scope, folder, grace_ms);
  if (!is_clear) {
    AskToGiveWay(prefix);
    is_clear = WaitUnder(scope, folder, max_ms);
  }
  lock.lock();
  clearing_.erase(clearing);
  return is_clear;
}

void PathOpChain::AskToGiveWay(const std::string& prefix) {
  std::vector<Entry> in_the_way;
  std::unique_lock lock(mutex_);
  for (auto line = lines_.lower_bound(prefix);
       line != lines_.end() && line->first.starts_with(prefix); ++line) {
    std::ranges::copy_if(line->second, std::back_inserter(in_the_way),
                         [](const Entry& entry) { return !!entry->give_way; });
  }
  lock.unlock();
  for (const Entry& entry : in_the_way) entry->give_way({.folder_wanted = true});
}

bool PathOpChain::WaitUnlinkedUploadDeleteBeforeMove(const std::string& scope,
                                                     const std::string& path,
                                                     unsigned long long max_ms) {
  const std::string key = MakeKey(scope, path);
  std::unique_lock lock(mutex_);
  const Entry tail = TailLocked(key);
  if (!tail || tail->kind != Kind::kLeftoverDelete) return true;
  if (tail->give_way) {
    lock.unlock();
    tail->give_way({.name_wanted = true});
    lock.lock();
  }
  const auto is_over = [&] { return tail->stage == Stage::kCompleted; };
  if (WaitUnlessSilent(lock, max_ms, is_over, [&] { return FindSilentLocked({key}); })) {
    TS_LOG(MESSAGE, kLogFileSystem, "UNLINK-DEFERRED-DELETE finished before MOVE onto key=%s",
           path.c_str());
    return true;
  }
  if (FolderRequest::IsGivenUp()) return false;  // Nor does the move go.
  tail->move_went_first = true;
  TS_LOG(ERROR, kLogFileSystem,
         "UNLINK-DEFERRED-DELETE still pending after %llums -- MOVE onto key=%s goes first, later "
         "attempts skipped",
         max_ms, path.c_str());
  return false;
}

PathOpChain::Entry PathOpChain::TailLocked(const std::string& key) const {
  const auto line = lines_.find(key);
  return line == lines_.end() ? nullptr : line->second.back();
}

PathOpChain::Entry PathOpChain::Tail(const std::string& scope, const std::string& path) {
  std::unique_lock lock(mutex_);
  if (lines_.empty() || path.empty()) return nullptr;  // Spares a listing a key for each entry.
  lock.unlock();
  const std::string key = MakeKey(scope, path);
  lock.lock();
  return TailLocked(key);
}

bool PathOpChain::IsPending(const std::string& scope, const std::string& path) {
  return Tail(scope, path) != nullptr;
}

bool PathOpChain::IsPendingMove(const std::string& scope, const std::string& path) {
  const Entry tail = Tail(scope, path);
  return tail && (tail->kind == Kind::kMove || tail->kind == Kind::kCallerMove);
}

bool PathOpChain::IsPendingDelete(const std::string& scope, const std::string& path) {
  const Entry tail = Tail(scope, path);
  return tail && (tail->kind == Kind::kDelete || tail->kind == Kind::kLeftoverDelete);
}

bool PathOpChain::IsPendingUnlinkedUploadDelete(const std::string& scope, const std::string& path) {
  const Entry tail = Tail(scope, path);
  return tail && tail->kind == Kind::kLeftoverDelete;
}

std::unordered_set<std::string> PathOpChain::PendingKeys(const std::string& scope) {
  const std::string prefix = MakeKey(scope, "");
  std::unordered_set<std::string> keys;
  std::lock_guard lock(mutex_);
  for (auto line = lines_.lower_bound(prefix);
       line != lines_.end() && line->first.starts_with(prefix); ++line) {
    const bool is_over = std::ranges::all_of(
        line->second, [](const Entry& entry) { return entry->has_failed.load(); });
    if (!is_over) keys.insert(line->first);
  }
  return keys;
}

void PathOpChain::GiveUp(const std::string& scope) {
  const std::string prefix = MakeKey(scope, "");
  std::vector<Entry> entries;
  std::unique_lock lock(mutex_);
  for (const auto& [key, line] : lines_) {
    if (key.starts_with(prefix)) entries.insert(entries.end(), line.begin(), line.end());
  }
  lock.unlock();
  for (const Entry& entry : entries) entry->Conclude({.result = AERROR::TIMEDOUT});
  for (const Entry& entry : entries) Resume(entry);  // To let go of its place.
}

int PathOpChain::PendingCount() {
  std::lock_guard lock(mutex_);
  return pending_;
}

int PathOpChain::PendingDeleteCount() {
  std::lock_guard lock(mutex_);
  return pending_ - pending_moves_;
}
