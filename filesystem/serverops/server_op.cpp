#include "filesystem/serverops/server_op.h"

#include <algorithm>
#include <chrono>
#include <thread>
#include <utility>

#include "common/file_list.h"
#include "common/log.h"
#include "common/path.h"
#include "common/protocol_call.h"
#include "common/virtual_item.h"
#include "filesystem/base/interruptible_wait.h"
#include "filesystem/base/server_traits.h"
#include "filesystem/serverops/server_clock.h"
#include "filesystem/serverops/server_return.h"
#include "platform/unicode.h"

namespace {

using namespace std::chrono_literals;

constexpr int kUsualAttempts = 3;  // For the log: a busy server is given more.
constexpr int kMostCopyLooks = 5;
constexpr auto kFirstCopyPause = 1000ms;  // Between those. Doubles.

long long MsSince(platform::TimePoint start) {
  return std::chrono::duration_cast<std::chrono::milliseconds>(platform::Now() - start).count();
}

// Deletes the item with all attempts. Before each, `check` is told how many there were, and how the
// last has ended; what it answers in place of SUCCESS is the result. `tag` and `key_label` word the
// line for an unclear look-up.
DeleteOutcome RunDelete(const std::shared_ptr<IProtocol_V2>& server, const _FS_FILE_V2& item,
                        const Patience& patience, const char* tag, const char* key_label,
                        const std::function<AERROR(int attempts, AERROR last)>& check) {
  const char* const id = item.id.c_str();
  DeleteOutcome outcome;
  int attempts = 0, calls = 0;
  const auto log_unconfirmed = [&](AERROR verify, const char* what_next) {
    TS_LOG(ERROR, kLogFileSystem,
           "B-PATHOP DELETE UNCONFIRMED (call=%d verify=%d) -- %s attempt=%d/%d %s", outcome.result,
           verify, id, attempts, std::max(attempts, kUsualAttempts), what_next);
  };
  const auto remove = [&] {
    if (attempts > 0) log_unconfirmed(AERROR::SUCCESS, "retrying");
    outcome.result = check(attempts, outcome.result);
    ++attempts;
    if (outcome.result != AERROR::SUCCESS) return outcome.result;
    ++calls;
    const auto start = platform::Now();
    _FS_FILE_V2 record = item;
    record.attr |= kAttrNoLongPause;
    const auto operation =
        item.attr & kAttrFolder ? &IProtocol_V2::DeleteDirectory : &IProtocol_V2::Delete;
    outcome.result = CallProtocol(*server, &outcome.message,
                                  [&](char** msg) { return (*server.*operation)(&record, msg); });
    TS_LOG(DEBUG, kLogFileSystem,
           "B-PATHOP DELETE src=%s dstdir= name=%s result=%d dur=%lldms attempt=%d/%d", id,
           item.name.c_str(), outcome.result, MsSince(start), attempts,
           std::max(attempts, kUsualAttempts));
    ServerReturn::Instance().NoteOutcome(*server, outcome.result);
    ServerReturn::Instance().NoteAnswerTime(*server, start);
    return outcome.result;
  };
  const auto look = [server, item] {
    _FS_FILE_V2 found;
    return LookUpItem(*server, item.id, item, &found);
  };
  const AERROR result =
      ServerReturn::Instance().Persist(*server, remove, look, patience, &outcome.is_unanswered);
  if (result == AERROR::SUCCESS || IsNotFound(result)) {
    if (result != outcome.result) {
      TS_LOG(DEBUG, kLogFileSystem, "B-PATHOP DELETE CONFIRMED via verify (call result=%d) -- %s",
             outcome.result, id);
    }
    ServerPlaces::Instance().Settle(*server, item.id);
    const bool was_gone = IsNotFound(outcome.result) && calls <= 1;
    return {.result = was_gone ? AERROR::FILE_NOT_FOUND : AERROR::SUCCESS};
  }
  if (result != AERROR::CANCEL) {
    log_unconfirmed(outcome.is_unanswered ? result : AERROR::SUCCESS, "stop");
    if (outcome.is_unanswered) {
      TS_LOG(WARNING, kLogFileSystem,
             "%s verify could not tell (call=%d verify=%d) -- not taken as gone, %s%s "
             "attempt=%d/%d",
             tag, outcome.result, result, key_label, id, attempts,
             std::max(attempts, kUsualAttempts));
      TS_LOG(WARNING, kLogFileSystem,
             "B-PATHOP DELETE NOT CONFIRMED after %d attempt(s) (result=%d) -- %s -- the lookup "
             "could not tell gone from unreachable",
             attempts, outcome.result, id);
    } else {
      TS_LOG(ERROR, kLogFileSystem,
             "B-PATHOP DELETE FAILED after %d attempt(s) (result=%d) -- %s -- server-side "
             "divergence, awaiting reconcile",
             attempts, outcome.result, id);
    }
  }
  outcome.result = result;
  return outcome;
}

// What the server doesn't tell now, it is asked again.
AERROR ResultForRetry(Whose whose, std::string* why = nullptr) {
  return whose == Whose::kUnknown ? AERROR::TIMEDOUT : ResultFor(whose, why);
}

AERROR CheckVersion(IProtocol_V2& protocol, const _FS_FILE_V2& item) {
  _FS_FILE_V2 now = item;
  const AERROR result =
      LookBeforeChange(protocol, [&] { return RefreshItem(protocol, item.id, &now, nullptr); });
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
// server still makes. He may have saved the source, too: where that gets a new time with its name,
// nobody would see it any more.
AERROR CheckFurtherMove(IProtocol_V2& protocol, const ServerMove& move,
                        const std::string& target_path, std::string* message) {
  const ServerTraits traits = ServerTraits::Of(protocol);
  const bool hides_version = !(move.item.attr & kAttrFolder) && !traits.MovesKeepTimes();
  if (!traits.rename_replaces && !hides_version) return AERROR::SUCCESS;
  _FS_FILE_V2 last;
  for (int look = 1;; ++look) {
    _FS_FILE_V2 found;
    const AERROR source = LookUpItem(protocol, move.source_id, move.item, &found);
    if (source != AERROR::SUCCESS && source != AERROR::NOT_SUPPORTED) return source;
    if (hides_version && source == AERROR::SUCCESS) {
      const Whose whose = ServerPlaces::Instance().CheckDelete(protocol, move.item, found);
      if (whose != Whose::kOurs) return ResultForRetry(whose, message);
    }
    if (!traits.rename_replaces || move.replaced.id.empty()) return AERROR::SUCCESS;
    const AERROR target = LookUpItem(protocol, target_path, move.replaced, &found);
    if (IsNotFound(target) || target == AERROR::NOT_SUPPORTED) return AERROR::SUCCESS;
    if (target != AERROR::SUCCESS) return target;
    const Whose whose = ServerPlaces::Instance().CheckDelete(protocol, move.replaced, found);
    const bool is_settled = found.size == last.size && found.mtime == last.mtime;
    if (whose != Whose::kOthers || is_settled || look == kMostCopyLooks)
      return ResultForRetry(whose, message);
    last = std::move(found);
    std::this_thread::sleep_for(kFirstCopyPause * (1 << (look - 1)));
  }
}

AERROR ListFolder(IProtocol_V2& protocol, const std::string& id, FileList* list) {
  const AERROR result = CallProtocol(
      protocol, nullptr, [&](char** msg) { return protocol.GetFileList(id.c_str(), list, msg); });
  ServerReturn::Instance().NoteLook(protocol, result);
  return result;
}

}  // namespace

AERROR LookUpItem(IProtocol_V2& protocol, const std::string& id, const _FS_FILE_V2& like,
                  _FS_FILE_V2* found, std::string* message) {
  const unsigned kind = (like.attr & kAttrFolder) ? kAttrFolder : kAttrFile;
  return LookBeforeChange(protocol, [&] {
    *found = {};
    found->attr = kind;
    return RefreshItem(protocol, id, found, message);
  });
}

AERROR RefreshItem(IProtocol_V2& protocol, const std::string& id, _FS_FILE_V2* known,
                   std::string* message) {
  const platform::TimePoint asked = platform::Now();
  known->attr |= kAttrNoLongPause;
  const AERROR result = CallProtocol(
      protocol, message, [&](char** msg) { return protocol.GetFileInfo(id.c_str(), known, msg); });
  known->attr &= ~kAttrNoLongPause;
  ServerReturn::Instance().NoteLook(protocol, result);
  if (result == AERROR::SUCCESS || IsNotFound(result))
    ServerReturn::Instance().NoteAnswerTime(protocol, asked);
  return result;
}

Whose JudgeContent(IProtocol_V2& protocol, const std::string& id, _FS_FILE_V2* found,
                   const std::function<Whose()>& read) {
  for (bool is_first = true;; is_first = false) {
    const Whose whose = read();
    if (whose != Whose::kOurs && whose != Whose::kUndecided) return whose;
    _FS_FILE_V2 now = *found;
    const AERROR result =
        LookBeforeChange(protocol, [&] { return RefreshItem(protocol, id, &now, nullptr); });
    if (result != AERROR::SUCCESS) return Whose::kUnknown;
    const bool is_same = now.size == found->size && now.mtime == found->mtime;
    *found = std::move(now);
    if (is_same) return whose;
    if (!is_first) return Whose::kUnknown;
  }
}

AERROR LookBeforeChange(const IProtocol_V2& protocol, const std::function<AERROR()>& look) {
  for (bool is_first = true;; is_first = false) {
    const platform::TimePoint asked = platform::Now();
    const AERROR result = look();
    const bool has_answered = result == AERROR::SUCCESS || IsNotFound(result);
    const bool is_old = has_answered && ServerReturn::Instance().NoteAnswerTime(protocol, asked);
    if (!is_old || !is_first) return result;
  }
}

AERROR AskAbout(IProtocol_V2& protocol, const _FS_FILE_V2& item) {
  if (!(item.attr & kAttrFolder) || IsFolderOnServer(item.attr)) {
    _FS_FILE_V2 found;
    return LookUpItem(protocol, item.id, item, &found);
  }
  FileList list;
  return ListFolder(protocol, item.id, &list);
}

AERROR CheckFolderEmpty(IProtocol_V2& protocol, const std::string& folder_id) {
  const auto look = [&] {
    FileList list;
    const AERROR result = ListFolder(protocol, folder_id, &list);
    const bool has_items = std::ranges::any_of(list.GetFileList(), [](const auto& item) {
      return item->name != "." && item->name != "..";
    });
    return result == AERROR::SUCCESS && has_items ? AERROR::DIR_NOT_EMPTY : result;
  };
  return LookBeforeChange(protocol, look);
}

AERROR CheckNameFree(IProtocol_V2& protocol, const std::string& folder_id,
                     const std::string& name) {
  FileList list;
  const AERROR result = ListFolder(protocol, folder_id, &list);
  const bool is_taken = std::ranges::any_of(
      list.GetFileList(),
      [wanted = unicodeNFC(name)](const auto& item) { return unicodeNFC(item->name) == wanted; });
  return result == AERROR::SUCCESS && is_taken ? AERROR::ALREADY_EXISTS : result;
}

DeleteOutcome RunServerDelete(const std::shared_ptr<IProtocol_V2>& server, const _FS_FILE_V2& item,
                              const Patience& patience, bool in_doubt) {
  // A colleague may have worked while the server was out of reach from here.
  const auto check = [&](int attempts, AERROR) {
    return in_doubt || attempts > 0 ? CheckVersion(*server, item) : AERROR::SUCCESS;
  };
  DeleteOutcome outcome = RunDelete(server, item, patience, "B-PATHOP DELETE", "", check);
  if (outcome.result == AERROR::ALREADY_EXISTS) {
    outcome.result = ResultFor(Whose::kOthers, &outcome.message);
    TS_LOG(WARNING, kLogFileSystem, "B-PATHOP DELETE GIVEN UP -- %s -- %s", item.id.c_str(),
           outcome.message.c_str());
  }
  return outcome;
}

DeleteOutcome RunFolderDelete(const std::shared_ptr<IProtocol_V2>& server, const _FS_FILE_V2& item,
                              const std::function<AERROR()>& check_empty,
                              const Patience& patience) {
  return RunDelete(server, item, patience, "B-PATHOP RMDIR", "",
                   [&](int, AERROR) { return check_empty(); });
}

DeleteOutcome RunLeftoverDelete(const std::shared_ptr<IProtocol_V2>& server,
                                const _FS_FILE_V2& item, const LeftoverChecks& checks,
                                const std::function<bool()>& overtaken, const Patience& patience,
                                bool in_doubt, const std::shared_ptr<_FS_HANDLE>& reading) {
  bool is_left = false;  // On purpose.
  const auto leave = [&] {
    is_left = true;
    return AERROR::CANCEL;
  };
  const auto check = [&](int attempts, AERROR last) {
    const bool move_went_first = overtaken();
    if (move_went_first || !checks.still_unclaimed()) {
      TS_LOG(WARNING, kLogFileSystem,
             "UNLINK-DEFERRED-DELETE SKIPPED (%s before attempt %d) key=%s",
             move_went_first ? "move onto the name went first" : "name taken", attempts + 1,
             item.id.c_str());
      return leave();
    }
    if (attempts > 0 && checks.retry_only_while_held &&
        !(checks.may_still_hold && checks.may_still_hold())) {
      TS_LOG(WARNING, kLogFileSystem,
             "UNLINK-DEFERRED-DELETE NOT RETRIED (call=%d verify=%d, the path exists or the lookup "
             "could not tell -- may be a new object that took the name) key=%s",
             last, AERROR::SUCCESS, item.id.c_str());
      return leave();
    }
    if (!in_doubt && !checks.in_doubt && attempts == 0) return AERROR::SUCCESS;
    _FS_FILE_V2 found;
    const AERROR there = LookUpItem(*server, item.id, item, &found);
    if (there != AERROR::SUCCESS) return there == AERROR::NOT_SUPPORTED ? AERROR::SUCCESS : there;
    ServerPlaces& places = ServerPlaces::Instance();
    Whose whose = places.CheckDelete(*server, item, found, checks.spared, reading);
    if (whose == Whose::kUnknown && !reading->IsOpened()) {
      // What its end shows to be somebody else's keeps its name.
      whose = places.CheckDelete(*server, item, found, checks.spared,
                                 std::make_shared<_FS_HANDLE>(), ReadBack::kEnd);
      if (whose == Whose::kUnknown || whose == Whose::kUndecided) {
        checks.postpone();
        return leave();
      }
    }
    if (whose == Whose::kToStay) return leave();
    return ResultForRetry(whose);
  };
  const DeleteOutcome outcome =
      RunDelete(server, item, patience, "UNLINK-DEFERRED-DELETE", "key=", check);
  if (outcome.result == AERROR::ALREADY_EXISTS) {
    TS_LOG(WARNING, kLogFileSystem,
           "UNLINK-DEFERRED-DELETE GIVEN UP -- somebody else has saved this file in the meantime "
           "key=%s",
           item.id.c_str());
  }
  return is_left ? DeleteOutcome() : outcome;
}

MoveOutcome RunServerMove(const std::shared_ptr<IProtocol_V2>& server, const ServerMove& move,
                          const char* tag, const Patience& patience) {
  IProtocol_V2& protocol = *server;
  const std::string target_path = JoinPath(move.target_dir, move.item.name);
  // Some services ignore the folder that Rename is given.
  const auto operation = !move.changes_folder             ? &IProtocol_V2::Rename
                         : (move.item.attr & kAttrFolder) ? &IProtocol_V2::MoveDir
                                                          : &IProtocol_V2::Move;
  // What is known of the item goes along.
  const auto finish = [&](MoveOutcome outcome) {
    const ServerTraits traits = ServerTraits::Of(protocol);
    const std::string time = outcome.item.mtime == move.item.mtime ? "" : outcome.item.mtime;
    const bool may_copy =
        move.changes_folder && traits.ids_follow_names && !(move.item.attr & kAttrFolder);
    if (may_copy) NoteMoveToFolder(protocol, move.item.mtime, outcome.item.mtime);
    const bool keeps_time = traits.MovesKeepTimes() && !(may_copy && !time.empty());
    ServerPlaces::Instance().Move(protocol, move.source_id,
                                  traits.ids_are_paths ? target_path : move.source_id,
                                  keeps_time ? nullptr : &time);
    return outcome;
  };
  bool may_be_done = move.may_be_done;
  int attempts = 0;
  MoveOutcome outcome;
  MoveCheck check;
  // After a failure. A source that was missing from the start has not become what is at the target,
  // nor has one that this has kept off. But the connection may have sent the request again when the
  // answer to the first was lost.
  const auto is_done = [&] {
    _FS_FILE_V2 found;
    check = CheckMove(protocol, move, target_path, &found);
    const bool must_be_new = move.item.attr & kAttrMustBeNew;
    const bool refused =
        IsNotFound(outcome.result) || (must_be_new && outcome.result == AERROR::ALREADY_EXISTS);
    const bool sent_twice = (must_be_new || !move.replaced.id.empty()) &&
                            IsSameFile(move.item, found) && !IsSameFile(move.replaced, found);
    if (!check.moved || (!may_be_done && refused && !sent_twice)) return false;
    TS_LOG(DEBUG, kLogFileSystem, "%s CONFIRMED via verify (call result=%d) -- %s", tag,
           outcome.result, target_path.c_str());
    outcome.result = AERROR::SUCCESS;
    outcome.item = std::move(found);
    return true;
  };
  const auto log_unconfirmed = [&](const char* what_next) {
    TS_LOG(ERROR, kLogFileSystem, "%s UNCONFIRMED (call=%d verify=%d) -- %s attempt=%d/%d %s", tag,
           outcome.result, check.source_lookup, target_path.c_str(), attempts,
           std::max(attempts, kUsualAttempts), what_next);
  };
  const auto send = [&] {
    if (attempts > 0) {
      if (is_done()) return AERROR::SUCCESS;
      if (IsNoWord(check.last_lookup)) return check.last_lookup;
      log_unconfirmed("retrying");
    }
    ++attempts;
    const auto start = platform::Now();
    outcome = {.item = move.item};
    if (attempts > 1 || may_be_done || move.in_doubt)
      outcome.result = CheckFurtherMove(protocol, move, target_path, &outcome.message);
    if (outcome.result == AERROR::SUCCESS) {
      outcome.item.attr |= kAttrNoLongPause;
      outcome.result = CallProtocol(protocol, &outcome.message, [&](char** msg) {
        return (protocol.*operation)(move.source_id.c_str(), move.target_dir.c_str(), &outcome.item,
                                     msg);
      });
    }
    TS_LOG(DEBUG, kLogFileSystem, "%s src=%s dstdir=%s name=%s result=%d dur=%lldms attempt=%d/%d",
           tag, move.source_id.c_str(), move.target_dir.c_str(), move.item.name.c_str(),
           outcome.result, MsSince(start), attempts, std::max(attempts, kUsualAttempts));
    outcome.item.attr &= ~(kAttrMustBeNew | kAttrNoLongPause);
    ServerReturn::Instance().NoteOutcome(protocol, outcome.result);
    may_be_done |= MayBeOutage(outcome.result);
    return outcome.result;
  };
  const auto look = [server, id = move.source_id, item = move.item] {
    _FS_FILE_V2 found;
    const AERROR result = LookUpItem(*server, id, item, &found);
    return IsNotFound(result) || result == AERROR::NOT_SUPPORTED ? AERROR::SUCCESS : result;
  };

  bool is_unanswered = false;
  const AERROR result =
      ServerReturn::Instance().Persist(protocol, send, look, patience, &is_unanswered);
  if (result == AERROR::SUCCESS || (!is_unanswered && is_done())) return finish(std::move(outcome));
  log_unconfirmed("stop");
  outcome.result = result;
  if (result == AERROR::ALREADY_EXISTS && outcome.message.empty())
    outcome.result = ResultFor(Whose::kOthersName, &outcome.message);
  // A source that is missing may have become what is at the target.
  outcome.is_unanswered =
      is_unanswered ||
      (IsNoWord(check.last_lookup) && (IsNoWord(result) || (may_be_done && IsNotFound(result))));
  TS_LOG(ERROR, kLogFileSystem,
         "%s FAILED after %d attempt(s) (result=%d) -- %s -- server-side divergence, awaiting "
         "reconcile%s%s",
         tag, attempts, result, target_path.c_str(), outcome.message.empty() ? "" : " -- ",
         outcome.message.c_str());
  outcome.source_lost = !is_unanswered && IsNotFound(check.source_lookup);
  if (outcome.source_lost) {
    TS_LOG(WARNING, kLogFileSystem,
           "%s source not on the server either, src=%d -- %s -- the next listing drops the new "
           "name",
           tag, check.source_lookup, move.source_id.c_str());
  }
  return outcome;
}
