#include "filesystem/serverops/path_op_chain.h"

#include <algorithm>
#include <thread>

#include "common/async_obj.h"
#include "common/log.h"
#include "common/path.h"
#include "common/scope_exit.h"
#include "filesystem/base/bindings.h"
#include "filesystem/serverops/pending_path_op.h"
#include "filesystem/serverops/server_return.h"
#include "platform/clock.h"
#include "platform/unicode.h"

namespace {

using Kind = PendingPathOp::Kind;
using Stage = PendingPathOp::Stage;
using Ran = PendingPathOp::Ran;

constexpr std::chrono::milliseconds kGuardCheck{200};
constexpr std::chrono::seconds kShortestStandstill{1};

}  // namespace

// Runs one delete or move on the meta queue, and deletes itself.
class PathOpChain::AsyncServerOp final : public IAsyncObj {
 public:
  explicit AsyncServerOp(PathOpChain::Entry entry) : entry_(std::move(entry)) {}

  void Process(void*) override {
    Ran ran = Ran::kToItsEnd;
    const ScopeExit finish([&] {
      PathOpChain& chain = PathOpChain::Instance();
      if (ran == Ran::kToItsEnd || (ran == Ran::kWithoutAnswer && !chain.AwaitServer(entry_)))
        return Finish();
      if (ran == Ran::kNotYet) chain.Park(entry_);
      delete this;
    });
    if (!entry_->told) ran = entry_->run();
  }

  void Canceled(void*) override {
    TS_LOG(ERROR, kLogFileSystem, "B-PATHOP %s GIVEN UP -- %s -- the drive is going away",
           entry_->kind == Kind::kMove ? "MOVE" : "DELETE", entry_->path.c_str());
    entry_->Conclude({.result = AERROR::CANCEL});
    Finish();
  }

 private:
  void Finish() {
    entry_->run = nullptr;  // Lets go of the connector here, not under the chain's lock.
    PathOpChain::Instance().Complete(entry_);
    delete this;
  }

  const PathOpChain::Entry entry_;
};

PathOpChain& PathOpChain::Instance() {
  static auto* const chain = new PathOpChain;  // Jobs may still run while the process exits.
  return *chain;
}

std::string PathOpChain::MakeKey(const std::string& scope, const std::string& path) {
  std::string trimmed = remove_duplicated_slashes(path);
  if (trimmed.ends_with('/')) trimmed.pop_back();
  if (trimmed.starts_with('/')) trimmed.erase(0, 1);
  return platform::ToLower(scope + "|" + trimmed);
}

void PathOpChain::QueueDelete(const std::string& scope, const std::string& path,
                              std::shared_ptr<IProtocol_V2> protocol, const _FS_FILE_V2& item,
                              DeleteGuard guard, FailureReport on_failure,
                              const std::string& name_path, const Entry& upload) {
  auto entry = std::make_shared<PendingPathOp>(Kind::kDelete, path);
  entry->on_failure = std::move(on_failure);
  entry->server = protocol;
  entry->item = item;
  entry->run = [this, &self = *entry, protocol = std::move(protocol), guard = std::move(guard)] {
    const GuardAnswer answer = guard ? guard(QuestionFor(self)) : GuardAnswer::kDelete;
    if (answer == GuardAnswer::kNotYet) return Ran::kNotYet;
    if (answer == GuardAnswer::kAwaitServer) return Ran::kWithoutAnswer;
    if (answer == GuardAnswer::kHandedOn) return self.End({});
    if (answer == GuardAnswer::kKeep) return self.End({.result = AERROR::CANCEL});
    const bool in_doubt = answer == GuardAnswer::kDeleteIfKnown || MayBeOvertaken(self);
    return self.End(RunServerDelete(protocol, self.item, self.patience, in_doubt));
  };
  Enqueue(entry, scope, path, name_path, upload);
}

void PathOpChain::QueueFolderDelete(const std::string& scope, const std::string& path,
                                    std::shared_ptr<IProtocol_V2> protocol, const _FS_FILE_V2& item,
                                    std::function<AERROR()> check_empty, FailureReport on_failure,
                                    const std::string& name_path, std::function<void()> undelete) {
  auto entry = std::make_shared<PendingPathOp>(Kind::kDelete, path);
  entry->on_failure = std::move(on_failure);
  entry->undelete = std::move(undelete);
  entry->server = protocol;
  entry->item = item;
  entry->run = [this, &self = *entry, scope, protocol = std::move(protocol),
                check_empty = std::move(check_empty)] {
    if (!BeginFolderDelete(scope, self)) return self.told ? Ran::kToItsEnd : Ran::kNotYet;
    return self.End(RunFolderDelete(protocol, self.item, check_empty, self.patience));
  };
  Enqueue(entry, scope, path, name_path);
}

void PathOpChain::TakeBackFolderDelete(const std::string& scope, const std::string& name_path) {
  const std::string key = MakeKey(scope, name_path);
  std::unique_lock lock(mutex_);
  const Entry entry = TailLocked(key);
  if (!entry || !entry->undelete || entry->item.name != get_file_name(name_path) ||
      !entry->TakeOutcome(AERROR::SUCCESS)) {
    return;
  }
  const std::function<void()> undelete = std::exchange(entry->undelete, nullptr);
  lock.unlock();
  undelete();
  AskGuardsAgain();  // It leaves its place.
}

GuardQuestion PathOpChain::QuestionFor(const PendingPathOp& entry) {
  const auto has_follower = [this](const std::string& key) { return lines_.at(key).size() > 1; };
  std::lock_guard lock(mutex_);
  return {.name_wanted = std::ranges::any_of(entry.keys, has_follower),
          .folder_wanted = IsFolderWantedLocked(entry)};
}

// Whether somebody else may have saved the item since its delete was asked for. A server that was
// silent for a while may have carried out all in the end: then no failure tells of it.
bool PathOpChain::MayBeOvertaken(const PendingPathOp& entry) {
  const std::shared_ptr<IProtocol_V2> server = entry.server.lock();
  if (server && ServerReturn::Instance().MayHaveMissedOthersWork(*server, entry.asked)) return true;
  std::lock_guard lock(mutex_);
  return stood_still_ >= entry.asked.time || StandsStillLocked();
}

// Asked by one that runs.
bool PathOpChain::StandsStillLocked() const {
  return platform::AwakeClock::now() - moved_on_ >= kShortestStandstill;
}

void PathOpChain::Park(const Entry& entry) {
  std::unique_lock lock(mutex_);
  --running_;
  parked_.push_back(entry);
  if (!std::exchange(watching_parked_, true)) std::thread(&PathOpChain::WatchParked, this).detach();
  const std::vector<Entry> runnable = TakeRunnableLocked();
  lock.unlock();
  Dispatch(runnable);
}

void PathOpChain::UnparkLocked() {
  runnable_.insert(runnable_.end(), parked_.begin(), parked_.end());
  parked_.clear();
}

void PathOpChain::AskGuardsAgain() {
  std::unique_lock lock(mutex_);
  UnparkLocked();
  const std::vector<Entry> runnable = TakeRunnableLocked();
  lock.unlock();
  Dispatch(runnable);
}

// Not all that a guard looks at has an event: its time runs out, a file is renamed.
void PathOpChain::WatchParked() {
  for (;;) {
    std::this_thread::sleep_for(kGuardCheck);
    if (std::lock_guard lock(mutex_); parked_.empty()) {
      watching_parked_ = false;
      return;
    }
    AskGuardsAgain();
  }
}

// It keeps its place in the line, and none of the four. False when nobody waits for it any more.
bool PathOpChain::AwaitServer(const Entry& entry) {
  const std::shared_ptr<IProtocol_V2> server = entry->server.lock();
  std::unique_lock lock(mutex_);
  if (!server || entry->told) return false;
  entry->awaits_server = true;
  ++awaiting_server_;
  --running_;
  completed_.notify_all();
  const std::vector<Entry> runnable = TakeRunnableLocked();
  lock.unlock();
  TS_LOG(WARNING, kLogFileSystem, "B-PATHOP %s waits for the server to answer -- %s",
         entry->kind == Kind::kMove ? "MOVE" : "DELETE", entry->path.c_str());
  const auto look = [weak = std::weak_ptr(entry)] {
    const Entry waiting = weak.lock();
    const std::shared_ptr<IProtocol_V2> asked = waiting ? waiting->server.lock() : nullptr;
    if (!asked || waiting->told) return AERROR::CANCEL;
    _FS_FILE_V2 found;
    return LookUpItem(*asked, waiting->item.id, waiting->item, &found);
  };
  const auto go_on = [this, weak = std::weak_ptr(entry)] {
    if (const Entry waiting = weak.lock()) Resume(waiting);
  };
  ServerReturn::Instance().Await(*server, {look, go_on});
  Dispatch(runnable);
  return true;
}

void PathOpChain::Resume(const Entry& entry) {
  std::unique_lock lock(mutex_);
  if (!std::exchange(entry->awaits_server, false)) return;
  --awaiting_server_;
  runnable_.push_back(entry);
  const std::vector<Entry> runnable = TakeRunnableLocked();
  lock.unlock();
  Dispatch(runnable);
}

void PathOpChain::QueueUnlinkedUploadDelete(const std::string& scope, const std::string& name_path,
                                            std::shared_ptr<IProtocol_V2> protocol,
                                            const _FS_FILE_V2& item, LeftoverChecks checks,
                                            const Entry& upload, FailureReport on_failure) {
  auto entry = std::make_shared<PendingPathOp>(Kind::kLeftoverDelete, item.id);
  entry->on_failure = std::move(on_failure);
  entry->server = protocol;
  entry->item = item;
  const auto reading = std::make_shared<_FS_HANDLE>();
  if (checks.postpone) {
    entry->give_way = [reading, may_postpone = checks.may_postpone](const GuardQuestion&) {
      if (may_postpone()) reading->SetClose();
    };
  }
  entry->run = [this, &self = *entry, protocol = std::move(protocol), checks = std::move(checks),
                reading] {
    const auto overtaken = [&] { return self.move_went_first.load(); };
    return self.End(RunLeftoverDelete(protocol, self.item, checks, overtaken, self.patience,
                                      MayBeOvertaken(self), reading));
  };
  Enqueue(entry, scope, item.id, name_path, upload);
}

void PathOpChain::QueueBehindFolderMove(const std::string& scope, const std::string& path,
                                        std::function<bool()> is_held,
                                        std::function<void(const Entry& place)> go_on) {
  const std::string key = MakeKey(scope, path);
  std::string place = path;
  std::unique_lock lock(mutex_);
  for (const auto& [prefix, target] : clearing_) {
    if (key.starts_with(prefix))
      place = target.empty() ? "" : JoinPath(target, key.substr(prefix.size()));
  }
  lock.unlock();
  auto entry = std::make_shared<PendingPathOp>(Kind::kLeftoverDelete, place);
  entry->run = [this, weak = std::weak_ptr(entry), scope, is_held = std::move(is_held),
                go_on = std::move(go_on)] {
    const Entry self = weak.lock();
    if (!is_held()) {
      go_on(self);
    } else if (QuestionFor(*self).folder_wanted) {  // By the next move already.
      QueueBehindFolderMove(scope, self->path, is_held, go_on);
    } else {
      return Ran::kNotYet;
    }
    return Ran::kToItsEnd;
  };
  Enqueue(entry, scope, place, "");
}

void PathOpChain::QueueMove(const std::string& scope, const std::string& source_path,
                            const std::string& target_dir, const std::string& target_path,
                            std::shared_ptr<IProtocol_V2> protocol, const _FS_FILE_V2& item,
                            std::function<void(const MoveOutcome&)> on_end) {
  auto entry = std::make_shared<PendingPathOp>(Kind::kMove, target_path);
  ServerMove move{.source_id = source_path, .target_dir = target_dir, .item = item};
  if (on_end)
    entry->on_failure = [on_end](const auto& failed) { on_end({.result = failed.result}); };
  entry->server = protocol;
  entry->item = item;
  entry->item.id = source_path;
  entry->run = [protocol = std::move(protocol), move = std::move(move), on_end = std::move(on_end),
                &self = *entry]() mutable {
    const MoveOutcome outcome = RunServerMove(protocol, move, "B-PATHOP MOVE", self.patience);
    move.may_be_done = outcome.is_unanswered;
    if (outcome.is_unanswered) return Ran::kWithoutAnswer;
    if (self.TakeOutcome(outcome.result) && on_end) on_end(outcome);
    return Ran::kToItsEnd;
  };
  Enqueue(entry, scope, source_path, target_path);
}

PathOpChain::Entry PathOpChain::QueueUpload(const std::string& scope, const std::string& path,
                                            const std::string& name_path, const Moment& asked,
                                            GiveWay give_way) {
  const std::string& shown = path.empty() ? name_path : path;
  if (shown.empty()) return nullptr;
  TS_LOG(DEBUG, kLogFileSystem, "%s: reserve upload slot on %s", __func__, shown.c_str());
  const auto entry = std::make_shared<PendingPathOp>(Kind::kUpload, shown);
  entry->asked = asked;
  entry->give_way = std::move(give_way);
  return Enqueue(entry, scope, path, name_path);
}

PathOpChain::Entry PathOpChain::QueueCallerMove(const std::string& scope,
                                                const std::string& from_path,
                                                const std::string& to_path) {
  if (from_path.empty() && to_path.empty()) return nullptr;
  TS_LOG(DEBUG, kLogFileSystem, "%s: reserve caller-run MOVE slot on %s -> %s", __func__,
         from_path.c_str(), to_path.c_str());
  const Entry entry = Enqueue(std::make_shared<PendingPathOp>(Kind::kCallerMove, to_path), scope,
                              from_path, to_path);
  WantName(entry);
  return entry;
}

// Tells the uploads that stand before it.
void PathOpChain::WantName(const Entry& entry) {
  std::vector<Entry> earlier;
  std::unique_lock lock(mutex_);
  for (const std::string& key : entry->keys) {
    const auto line = lines_.find(key);
    if (line == lines_.end()) continue;
    for (const Entry& other : line->second) {
      if (other == entry) break;
      if (other->give_way) earlier.push_back(other);
    }
  }
  lock.unlock();
  for (const Entry& other : earlier) other->give_way({.name_wanted = true});
}

PathOpChain::Entry PathOpChain::Enqueue(Entry entry, const std::string& scope,
                                        const std::string& path, const std::string& second_path,
                                        const Entry& behind) {
  for (const std::string* held : {&path, &second_path}) {
    if (held->empty()) continue;
    std::string key = MakeKey(scope, *held);
    if (entry->keys.empty() || entry->keys.front() != key) entry->keys.push_back(std::move(key));
  }

  std::unique_lock lock(mutex_);
  if (!entry->IsCallerRun()) ++pending_;
  if (entry->kind == Kind::kMove) ++pending_moves_;
  for (const std::string& key : entry->keys) {
    std::deque<Entry>& line = lines_[key];
    if (!line.empty()) entry->asked = std::min(entry->asked, line.front()->asked);
    const auto before = behind ? std::ranges::find(line, behind) : line.end();
    line.insert(before == line.end() ? before : before + 1, entry);
  }
  if (IsFirstLocked(*entry)) {
    entry->stage = Stage::kReady;
    if (!entry->IsCallerRun()) runnable_.push_back(entry);
  } else {
    UnparkLocked();  // It may stand behind one of them.
  }
  const GuardQuestion question = entry->give_way ? WhoWaitsForLocked(*entry) : GuardQuestion();
  const std::vector<Entry> runnable = TakeRunnableLocked();
  lock.unlock();
  if (question.name_wanted || question.folder_wanted) entry->give_way(question);
  Dispatch(runnable);
  return entry;
}

// Of programs that wait for the end of an entry.
GuardQuestion PathOpChain::WhoWaitsForLocked(const PendingPathOp& entry) const {
  const auto is_move = [](const Entry& other) { return other->kind == Kind::kCallerMove; };
  // What waits before it doesn't wait for it, but both may be told.
  const auto awaits_move = [&](const std::string& key) {
    return std::ranges::any_of(lines_.at(key), is_move);
  };
  return {.name_wanted = std::ranges::any_of(entry.keys, awaits_move),
          .folder_wanted = IsFolderWantedLocked(entry)};
}

bool PathOpChain::IsFolderWantedLocked(const PendingPathOp& entry) const {
  return std::ranges::any_of(clearing_, [&](const auto& move) {
    return std::ranges::any_of(entry.keys,
                               [&](const std::string& key) { return key.starts_with(move.first); });
  });
}

void PathOpChain::Complete(const Entry& entry) {
  if (!entry) return;
  std::unique_lock lock(mutex_);
  if (entry->stage != Stage::kReady) {
    // Taking a waiting entry out would show the path as free while its predecessor still runs.
    entry->abandoned = true;
    return;
  }
  if (!entry->IsCallerRun()) {
    --running_;
    --pending_;
    if (entry->kind == Kind::kMove) --pending_moves_;
    if (StandsStillLocked()) stood_still_ = platform::Now();
    moved_on_ = platform::AwakeClock::now();
  }
  RemoveLocked(entry);
  completed_.notify_all();
  const std::vector<Entry> runnable = TakeRunnableLocked();
  lock.unlock();
  Dispatch(runnable);
}

// Takes the entry out, and with it every abandoned one whose turn that brings.
void PathOpChain::RemoveLocked(const Entry& entry) {
  std::vector<Entry> leaving = {entry};
  while (!leaving.empty()) {
    const Entry current = std::move(leaving.back());
    leaving.pop_back();
    current->stage = Stage::kCompleted;
    for (const std::string& key : current->keys) {
      const auto line = lines_.find(key);
      line->second.pop_front();
      if (line->second.empty()) {
        lines_.erase(line);
        continue;
      }
      const Entry& next = line->second.front();
      if (!IsFirstLocked(*next)) continue;
      next->stage = Stage::kReady;
      if (next->abandoned) leaving.push_back(next);
      if (!next->IsCallerRun()) runnable_.push_back(next);
    }
  }
}

bool PathOpChain::IsFirstLocked(const PendingPathOp& entry) const {
  return std::ranges::all_of(
      entry.keys, [&](const std::string& key) { return lines_.at(key).front().get() == &entry; });
}

std::vector<PathOpChain::Entry> PathOpChain::TakeRunnableLocked() {
  std::vector<Entry> taken;
  if (running_ == 0) moved_on_ = platform::AwakeClock::now();
  for (; running_ < kMaxRunning && !runnable_.empty(); ++running_) {
    taken.push_back(std::move(runnable_.front()));
    runnable_.pop_front();
  }
  return taken;
}

// A job that is refused, or run at once, completes inside QueueAsyncMeta and so dispatches the next
// one. Thousands may wait, so the outermost call takes them all in its loop.
void PathOpChain::Dispatch(const std::vector<Entry>& entries) {
  thread_local std::deque<Entry>* backlog = nullptr;
  if (entries.empty()) return;
  if (backlog) {
    backlog->insert(backlog->end(), entries.begin(), entries.end());
    return;
  }
  std::deque<Entry> own(entries.begin(), entries.end());
  backlog = &own;
  const ScopeExit reset([] { backlog = nullptr; });
  for (; !own.empty(); own.pop_front()) {
    // A refused job has been cancelled already, which logs it.
    (void)QueueAsyncMeta(new AsyncServerOp(own.front()), nullptr, ASYNCQ_PRIORITY::kNormal);
  }
}
