#include "filesystem/serverops/server_op.h"

#include <algorithm>
#include <chrono>
#include <thread>
#include <utility>

#include "common/log.h"
#include "common/path.h"
#include "common/protocol_call.h"
#include "filesystem/base/interruptible_wait.h"
#include "filesystem/base/server_traits.h"
#include "filesystem/serverops/outages.h"
#include "filesystem/serverops/server_clock.h"
#include "platform/unicode.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr int kAttempts = 3;
constexpr int kLeftoverAttempts = 4;
constexpr auto kMovePause = 500ms;    // Times the number of attempts made.
constexpr auto kFirstPause = 1000ms;  // Of a delete, and of a move at a busy server. Doubles.
constexpr auto kOutagePause = 1000ms;

long long MsSince(Clock::time_point start) {
  return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
}

bool MayPassNextTime(AERROR result) {
  return result == AERROR::RETRY || result == AERROR::TIMEDOUT;
}

// True, after a pause, while an outage is to be waited out.
bool WaitsOutOutage(AERROR lookup, OutageDeadline deadline) {
  if (lookup == AERROR::SUCCESS || IsNotFound(lookup) || platform::Now() >= deadline) return false;
  std::this_thread::sleep_for(kOutagePause);
  return true;
}

// The attempts of one delete.
class DeleteRun {
 public:
  DeleteRun(IProtocol_V2& protocol, const _FS_FILE_V2& item, int attempts,
            OutageDeadline outage_deadline)
      : protocol_(protocol), item_(item), attempts_(attempts), outage_deadline_(outage_deadline) {}

  int attempt() const { return attempt_; }
  AERROR lookup() const { return lookup_; }
  // After a failure.
  DeleteOutcome Outcome() const {
    return {.result = result_ == AERROR::RETRY ? AERROR::FAILED : result_,
            .is_unanswered = IsNoWord(result_) && IsNoWord(lookup_)};
  }

  // True when the item is gone. `tag` and `key_label` word the line for an unclear look-up.
  bool Try(const char* tag, const char* key_label) {
    const auto start = Clock::now();
    _FS_FILE_V2 item = item_;
    result_ =
        CallProtocol(protocol_, nullptr, [&](char** msg) { return protocol_.Delete(&item, msg); });
    TS_LOG(DEBUG, kLogFileSystem,
           "B-PATHOP DELETE src=%s dstdir= name=%s result=%d dur=%lldms attempt=%d/%d", id(),
           item_.name.c_str(), result_, MsSince(start), attempt_, attempts_);
    NoteOutcome(protocol_, result_);
    if (result_ == AERROR::SUCCESS) return IsGone();

    lookup_ = LookUpItem(protocol_, item_.id, item_, &item);
    if (IsNotFound(lookup_)) {
      TS_LOG(DEBUG, kLogFileSystem, "B-PATHOP DELETE CONFIRMED via verify (call result=%d) -- %s",
             result_, id());
      return IsGone();
    }
    if (lookup_ != AERROR::SUCCESS) {
      TS_LOG(WARNING, kLogFileSystem,
             "%s verify could not tell (call=%d verify=%d) -- not taken as gone, %s%s "
             "attempt=%d/%d",
             tag, result_, lookup_, key_label, id(), attempt_, attempts_);
    }
    return false;
  }

  // Instead of an attempt, when the server can't tell whether there may be one.
  void Fail(AERROR lookup) { result_ = lookup_ = lookup; }

  // After a failed attempt: pauses and answers true, or logs that the delete is given up.
  bool PrepareNext() {
    const bool may_pass = MayBeOutage(result_);
    if (may_pass && WaitsOutOutage(lookup_, outage_deadline_)) return true;
    const int attempts = result_ == AERROR::RETRY ? kAttemptsAtBusyServer : attempts_;
    const bool again = may_pass && attempt_ < attempts;
    TS_LOG(ERROR, kLogFileSystem,
           "B-PATHOP DELETE UNCONFIRMED (call=%d verify=%d) -- %s attempt=%d/%d %s", result_,
           lookup_, id(), attempt_, attempts, again ? "retrying" : "stop");
    if (again) {
      std::this_thread::sleep_for(kFirstPause * (1 << (attempt_ - 1)));
      ++attempt_;
    } else if (lookup_ != AERROR::SUCCESS) {
      TS_LOG(WARNING, kLogFileSystem,
             "B-PATHOP DELETE NOT CONFIRMED after %d attempt(s) (result=%d) -- %s -- the lookup "
             "could not tell gone from unreachable",
             attempt_, result_, id());
    } else {
      TS_LOG(ERROR, kLogFileSystem,
             "B-PATHOP DELETE FAILED after %d attempt(s) (result=%d) -- %s -- server-side "
             "divergence, awaiting reconcile",
             attempt_, result_, id());
    }
    return again;
  }

 private:
  const char* id() const { return item_.id.c_str(); }
  bool IsGone() {
    ServerPlaces::Instance().Settle(protocol_, item_.id);
    return true;
  }

  IProtocol_V2& protocol_;
  const _FS_FILE_V2& item_;
  const int attempts_;
  const OutageDeadline outage_deadline_;
  int attempt_ = 1;
  AERROR result_ = AERROR::SUCCESS;
  AERROR lookup_ = AERROR::SUCCESS;
};

// What the server doesn't tell now, it is asked again.
AERROR ResultForRetry(Whose whose, std::string* why = nullptr) {
  return whose == Whose::kUnknown ? AERROR::TIMEDOUT : ResultFor(whose, why);
}

AERROR CheckVersion(IProtocol_V2& protocol, const _FS_FILE_V2& item) {
  _FS_FILE_V2 now = item;
  const AERROR result = RefreshItem(protocol, item.id, &now, nullptr);
  if (IsNotFound(result) || result == AERROR::NOT_SUPPORTED) return AERROR::SUCCESS;
  if (result != AERROR::SUCCESS) return result;
  return ResultForRetry(ServerPlaces::Instance().CheckDelete(protocol, item, now));
}

struct MoveCheck {
  bool moved = false;
  AERROR source_lookup = AERROR::SUCCESS;
  AERROR last_lookup = AERROR::SUCCESS;
};

// Most moves keep the name, so where the folder changes only the record's word on it counts.
bool LiesInTarget(const _FS_FILE_V2& item, const ServerMove& move) {
  if (item.parent.empty() && !move.changes_folder) return true;
  return item.parent == move.target_dir || std::ranges::count(item.parents, move.target_dir) > 0;
}

// By what the server last told of the one. A folder has nothing to be known by.
bool IsSameFile(const _FS_FILE_V2& known, const _FS_FILE_V2& found) {
  return !(known.attr & kAttrFolder) && !known.mtime.empty() && known.size == found.size &&
         known.mtime == found.mtime;
}

// An item at the target proves nothing: after an editor's save it may be the old document.
MoveCheck CheckMove(IProtocol_V2& protocol, const ServerMove& move, const std::string& target_path,
                    _FS_FILE_V2* moved) {
  MoveCheck check;
  check.source_lookup = LookUpItem(protocol, move.source_id, move.item, moved);
  check.last_lookup = check.source_lookup;
  if (IsNotFound(check.source_lookup)) {
    check.last_lookup = LookUpItem(protocol, target_path, move.item, moved);
    check.moved = check.last_lookup == AERROR::SUCCESS;
  } else if (check.source_lookup == AERROR::SUCCESS && !ServerTraits::Of(protocol).ids_are_paths) {
    check.moved =
        unicodeNFC(moved->name) == unicodeNFC(move.item.name) && LiesInTarget(*moved, move);
  }
  return check;
}

// Before a further attempt. The last one may have arrived after all: then the source is gone, and
// what has the new name is that very file, which another attempt might delete. Else it may be what
// somebody has saved meanwhile; but what changes from one look to the next is a copy that the
// server still makes.
AERROR CheckFurtherMove(IProtocol_V2& protocol, const ServerMove& move,
                        const std::string& target_path, std::string* message) {
  if (!ServerTraits::Of(protocol).rename_replaces) return AERROR::SUCCESS;
  _FS_FILE_V2 last;
  for (int look = 1;; ++look) {
    _FS_FILE_V2 found;
    const AERROR source = LookUpItem(protocol, move.source_id, move.item, &found);
    if (source != AERROR::SUCCESS && source != AERROR::NOT_SUPPORTED) return source;
    if (move.replaced.id.empty()) return AERROR::SUCCESS;
    const AERROR target = LookUpItem(protocol, target_path, move.replaced, &found);
    if (IsNotFound(target) || target == AERROR::NOT_SUPPORTED) return AERROR::SUCCESS;
    if (target != AERROR::SUCCESS) return target;
    const Whose whose = ServerPlaces::Instance().CheckDelete(protocol, move.replaced, found);
    const bool is_settled = found.size == last.size && found.mtime == last.mtime;
    if (whose != Whose::kOthers || is_settled || look == kAttemptsAtBusyServer)
      return ResultForRetry(whose, message);
    last = std::move(found);
    std::this_thread::sleep_for(kFirstPause * (1 << (look - 1)));
  }
}

}  // namespace

AERROR LookUpItem(IProtocol_V2& protocol, const std::string& id, const _FS_FILE_V2& like,
                  _FS_FILE_V2* found, std::string* message) {
  const unsigned kind = (like.attr & kAttrFolder) ? kAttrFolder : kAttrFile;
  *found = {};
  found->attr = kind;
  return RefreshItem(protocol, id, found, message);
}

AERROR RefreshItem(IProtocol_V2& protocol, const std::string& id, _FS_FILE_V2* known,
                   std::string* message) {
  const auto asked = Clock::now();
  const AERROR result = CallProtocol(
      protocol, message, [&](char** msg) { return protocol.GetFileInfo(id.c_str(), known, msg); });
  NoteLook(protocol, result, Clock::now() - asked);
  return result;
}

AERROR AskAbout(IProtocol_V2& protocol, const _FS_FILE_V2& item) {
  if (!(item.attr & kAttrFolder)) {
    _FS_FILE_V2 found;
    return LookUpItem(protocol, item.id, item, &found);
  }
  struct Nobody final : IFileList {
    AERROR AddFile(const _FS_FILE_V2*) override { return AERROR::SUCCESS; }
  } nobody;
  const auto asked = Clock::now();
  const AERROR result = CallProtocol(protocol, nullptr, [&](char** msg) {
    return protocol.GetFileList(item.id.c_str(), &nobody, msg);
  });
  NoteLook(protocol, result, Clock::now() - asked);
  return result;
}

AERROR RideOutOutage(const std::function<AERROR()>& look, std::chrono::milliseconds patience) {
  const OutageDeadline deadline = platform::Now() + patience;
  for (bool is_first = true;; is_first = false) {
    const AERROR result = look();
    if (!MayBeOutage(result) || IsRequestInterrupted()) return result;
    if (!WaitsOutOutage(result, deadline) && !is_first) return result;
  }
}

DeleteOutcome RunServerDelete(IProtocol_V2& protocol, const _FS_FILE_V2& item,
                              OutageDeadline outage_deadline, bool in_doubt,
                              const std::atomic<bool>* is_told) {
  DeleteRun run(protocol, item, kAttempts, outage_deadline);
  AERROR version = in_doubt ? CheckVersion(protocol, item) : AERROR::SUCCESS;
  for (;;) {
    if (version == AERROR::ALREADY_EXISTS) {
      TS_LOG(WARNING, kLogFileSystem,
             "B-PATHOP DELETE GIVEN UP -- %s has been saved by somebody else meanwhile",
             item.id.c_str());
      return {.result = version};
    }
    if (version != AERROR::SUCCESS) {
      run.Fail(version);
    } else if (run.Try("B-PATHOP DELETE", "")) {
      return {};
    }
    if (!run.PrepareNext() || (is_told && *is_told)) return run.Outcome();
    // A colleague may have worked while the server was out of reach from here.
    version = CheckVersion(protocol, item);
  }
}

DeleteOutcome RunLeftoverDelete(IProtocol_V2& protocol, const _FS_FILE_V2& item,
                                const LeftoverChecks& checks,
                                const std::function<bool()>& overtaken,
                                OutageDeadline outage_deadline, bool in_doubt,
                                const std::atomic<bool>* is_told) {
  DeleteRun run(protocol, item, kLeftoverAttempts, outage_deadline);
  in_doubt |= checks.in_doubt;
  do {
    const bool move_went_first = overtaken();
    if (move_went_first || !checks.still_unclaimed()) {
      TS_LOG(WARNING, kLogFileSystem,
             "UNLINK-DEFERRED-DELETE SKIPPED (%s before attempt %d) key=%s",
             move_went_first ? "move onto the name went first" : "name taken", run.attempt(),
             item.id.c_str());
      return {};
    }
    _FS_FILE_V2 found;
    AERROR there = std::exchange(in_doubt, true) ? LookUpItem(protocol, item.id, item, &found)
                                                 : AERROR::NOT_SUPPORTED;
    if (there == AERROR::SUCCESS) {
      const Whose whose =
          ServerPlaces::Instance().CheckDelete(protocol, item, found, checks.spared);
      if (whose == Whose::kToStay) return {};
      there = ResultForRetry(whose);
    }
    if (IsNotFound(there)) return {};
    if (there == AERROR::ALREADY_EXISTS) {
      TS_LOG(WARNING, kLogFileSystem,
             "UNLINK-DEFERRED-DELETE GIVEN UP -- somebody else has saved the file meanwhile key=%s",
             item.id.c_str());
      return {.result = there};
    }
    if (there != AERROR::SUCCESS && there != AERROR::NOT_SUPPORTED) {
      run.Fail(there);
    } else if (run.Try("UNLINK-DEFERRED-DELETE", "key=")) {
      return {};
    }
    if (!checks.retry_only_while_held) continue;
    if (!checks.may_still_hold || !checks.may_still_hold()) {
      TS_LOG(WARNING, kLogFileSystem,
             "UNLINK-DEFERRED-DELETE NOT RETRIED (call=%d verify=%d, the path exists or the lookup "
             "could not tell -- may be a new object that took the name) key=%s",
             run.Outcome().result, run.lookup(), item.id.c_str());
      return {};
    }
    TS_LOG(MESSAGE, kLogFileSystem,
           "UNLINK-DEFERRED-DELETE path may still hold the deleted file's object (call=%d "
           "verify=%d, the name was not taken since queued) key=%s attempt=%d/%d",
           run.Outcome().result, run.lookup(), item.id.c_str(), run.attempt(), kLeftoverAttempts);
  } while (run.PrepareNext() && !(is_told && *is_told));
  return run.Outcome();
}

MoveOutcome RunServerMove(IProtocol_V2& protocol, const ServerMove& move, const char* tag) {
  const std::string target_path = JoinPath(move.target_dir, move.item.name);
  // Some services ignore the folder that Rename is given.
  const auto operation = !move.changes_folder             ? &IProtocol_V2::Rename
                         : (move.item.attr & kAttrFolder) ? &IProtocol_V2::MoveDir
                                                          : &IProtocol_V2::Move;
  // What is known of the item goes along.
  const auto finish = [&](MoveOutcome outcome) {
    const ServerTraits server = ServerTraits::Of(protocol);
    const std::string time = outcome.item.mtime == move.item.mtime ? "" : outcome.item.mtime;
    const bool may_copy =
        move.changes_folder && server.ids_follow_names && !(move.item.attr & kAttrFolder);
    if (may_copy) NoteMoveToFolder(protocol, move.item.mtime, outcome.item.mtime);
    const bool keeps_time = server.MovesKeepTimes() && !(may_copy && !time.empty());
    ServerPlaces::Instance().Move(protocol, move.source_id,
                                  server.ids_are_paths ? target_path : move.source_id,
                                  keeps_time ? nullptr : &time);
    return outcome;
  };
  bool may_be_done = move.may_be_done;
  bool is_busy = false;  // One has ended with RETRY, and none since with a clear answer.
  for (int attempt = 1;;) {
    const auto start = Clock::now();
    MoveOutcome outcome;
    outcome.item = move.item;
    if (may_be_done)
      outcome.result = CheckFurtherMove(protocol, move, target_path, &outcome.message);
    const bool is_unasked = IsNoWord(outcome.result);  // That look has got no answer.
    if (outcome.result == AERROR::SUCCESS) {
      outcome.result = CallProtocol(protocol, &outcome.message, [&](char** msg) {
        return (protocol.*operation)(move.source_id.c_str(), move.target_dir.c_str(), &outcome.item,
                                     msg);
      });
    }
    is_busy = outcome.result == AERROR::RETRY || (is_busy && MayBeOutage(outcome.result));
    const int attempts = is_busy ? kAttemptsAtBusyServer : kAttempts;
    TS_LOG(DEBUG, kLogFileSystem, "%s src=%s dstdir=%s name=%s result=%d dur=%lldms attempt=%d/%d",
           tag, move.source_id.c_str(), move.target_dir.c_str(), move.item.name.c_str(),
           outcome.result, MsSince(start), attempt, attempts);
    outcome.item.attr &= ~kAttrMustBeNew;
    NoteOutcome(protocol, outcome.result);
    if (outcome.result == AERROR::SUCCESS) return finish(std::move(outcome));

    may_be_done |= MayBeOutage(outcome.result);
    const MoveCheck check = CheckMove(protocol, move, target_path, &outcome.item);
    // A source that was missing from the start has not become what is at the target, nor has one
    // that this has kept off. But the connection may have sent the request again when the answer to
    // the first was lost.
    const bool must_be_new = move.item.attr & kAttrMustBeNew;
    const bool refused =
        IsNotFound(outcome.result) || (must_be_new && outcome.result == AERROR::ALREADY_EXISTS);
    const bool sent_twice = (must_be_new || !move.replaced.id.empty()) &&
                            IsSameFile(move.item, outcome.item) &&
                            !IsSameFile(move.replaced, outcome.item);
    if (check.moved && (may_be_done || !refused || sent_twice)) {
      TS_LOG(DEBUG, kLogFileSystem, "%s CONFIRMED via verify (call result=%d) -- %s", tag,
             outcome.result, target_path.c_str());
      outcome.result = AERROR::SUCCESS;
      return finish(std::move(outcome));
    }
    if (may_be_done && WaitsOutOutage(check.last_lookup, move.outage_deadline)) continue;
    // A source that is missing may have become what is at the target.
    outcome.is_unanswered =
        IsNoWord(check.last_lookup) &&
        (IsNoWord(outcome.result) || (may_be_done && IsNotFound(outcome.result)));
    const bool may_pass = MayPassNextTime(outcome.result) || outcome.is_unanswered || is_unasked;
    const bool again = (is_busy || (move.retry && may_pass)) && attempt < attempts;
    TS_LOG(ERROR, kLogFileSystem, "%s UNCONFIRMED (call=%d verify=%d) -- %s attempt=%d/%d %s", tag,
           outcome.result, check.source_lookup, target_path.c_str(), attempt, attempts,
           again ? "retrying" : "stop");
    if (again) {
      std::this_thread::sleep_for(is_busy ? kFirstPause * (1 << (attempt - 1))
                                          : kMovePause * attempt);
      ++attempt;
      continue;
    }
    if (outcome.result == AERROR::RETRY) outcome.result = AERROR::FAILED;
    TS_LOG(ERROR, kLogFileSystem,
           "%s FAILED after %d attempt(s) (result=%d) -- %s -- server-side divergence, awaiting "
           "reconcile",
           tag, attempt, outcome.result, target_path.c_str());
    outcome.source_lost = IsNotFound(check.source_lookup);
    if (outcome.source_lost) {
      TS_LOG(WARNING, kLogFileSystem,
             "%s source not on the server either, src=%d -- %s -- the next listing drops the new "
             "name",
             tag, check.source_lookup, move.source_id.c_str());
    }
    return outcome;
  }
}
