// One operation in the PathOpChain. Only that sees it.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "common/protocol_call.h"
#include "filesystem/serverops/path_op_chain.h"

struct PendingPathOp {
  enum class Kind { kDelete, kLeftoverDelete, kMove, kCallerMove, kUpload };
  enum class Stage { kWaiting, kReady, kCompleted };
  enum class Ran { kToItsEnd, kNotYet, kWithoutAnswer };

  PendingPathOp(Kind kind, std::string path) : kind(kind), path(std::move(path)) {}

  bool IsCallerRun() const { return kind == Kind::kCallerMove || kind == Kind::kUpload; }
  // True for the one who is to tell it.
  bool TakeOutcome(AERROR result) {
    if (told.exchange(true)) return false;
    has_failed = result != AERROR::SUCCESS;
    return true;
  }
  void Conclude(const DeleteOutcome& outcome) {
    if (TakeOutcome(outcome.result) && has_failed && on_failure) on_failure(outcome);
  }
  // Its program was told that it is done: it ends only with the server's word.
  Ran End(const DeleteOutcome& outcome) {
    if (outcome.is_unanswered) return Ran::kWithoutAnswer;
    Conclude(IsNotFound(outcome.result) ? DeleteOutcome() : outcome);
    return Ran::kToItsEnd;
  }

  const Kind kind;
  const std::string path;                // For the log.
  std::function<Ran()> run;              // Empty when the caller does the work.
  PathOpChain::GiveWay give_way;         // May be empty.
  FailureReport on_failure;              // May be empty.
  std::atomic<bool> told = false;        // Its outcome is told once, by whoever sets this.
  std::atomic<bool> has_failed = false;  // Set before that is told.
  // Of a delete or move: what is asked about while the server doesn't answer.
  std::weak_ptr<IProtocol_V2> server;
  _FS_FILE_V2 item;
  const Patience patience = ForPromise([this] { return told.load(); });
  Moment asked;  // That of the first in its line: what that one has met concerns all behind it.
  std::vector<std::string> keys;
  std::atomic<bool> move_went_first = false;

  // Under the chain's lock.
  Stage stage = Stage::kWaiting;
  bool abandoned = false;          // Its caller has given up before its turn.
  std::function<void()> undelete;  // Of a folder that waits to be deleted; empty from then on.
  bool awaits_server = false;
};
