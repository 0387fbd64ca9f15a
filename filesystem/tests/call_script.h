// Writes down the calls that reach the test server, and makes them slow, fail or wait.
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <limits>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "common/aerror.h"
#include "common/records.h"

namespace test {

// kMove is Rename, Move and MoveDir; kDelete takes files and folders.
enum class Op { kAny, kList, kInfo, kRead, kUpload, kMove, kMakeDir, kDelete, kSetTime, kQuota };

struct Call {
  Op op;
  std::string path;    // Below the server's root, like "docs/a.txt"; empty for the root.
  std::string target;  // Of a move.
};

// Holds calls until it is opened.
class Gate {
 public:
  // Whether that many calls have come to the gate within 30 s.
  [[nodiscard]] bool WaitForArrival(int count = 1);
  // Lets the waiting calls, and all later ones, pass.
  void Open();
  // Lets the waiting calls end with `result` instead; later ones pass.
  void Fail(AERROR result);

 private:
  friend class CallScript;
  AERROR Pass(const std::function<bool()>& is_cut);

  std::mutex mutex_;
  std::condition_variable changed_;
  int arrived_ = 0;
  bool open_ = false;
  AERROR result_ = AERROR::SUCCESS;
};

// Thread-safe. A rule applies to the first `times` calls of that kind on `path`; kAnyPath is any.
// An upload meets the rules when its first 64 KiB have moved, all other calls before they act.
class CallScript {
 public:
  static constexpr char kAnyPath[] = "*";
  static constexpr int kAlways = std::numeric_limits<int>::max();

  void Fail(Op op, AERROR result, int times = 1, const std::string& path = kAnyPath);
  // The server does it, but the answer is lost.
  void FailAfterDoing(Op op, AERROR result, int times = 1, const std::string& path = kAnyPath);
  void Delay(Op op, std::chrono::milliseconds time);
  // A held transfer ends when its handle is closed. Hold(Op::kAny) freezes the server.
  std::shared_ptr<Gate> Hold(Op op, const std::string& path = kAnyPath, int times = kAlways);
  // The server does it, and the answer is held. `hangs`: also when the handle is closed.
  std::shared_ptr<Gate> HoldAnswer(Op op, const std::string& path, int times, bool hangs = true);
  // Anything else: a result other than SUCCESS fails the call. No lock is held. OnAnswer: when the
  // server has done it.
  void OnCall(Op op, std::function<AERROR(const Call&)> hook);
  void OnAnswer(Op op, std::function<AERROR(const Call&)> hook);
  // Drops all rules and opens all gates.
  void Heal();

  std::vector<Call> Calls(Op op = Op::kAny, const std::string& path = kAnyPath) const;
  int Count(Op op, const std::string& path = kAnyPath) const { return Calls(op, path).size(); }
  void ForgetCalls();
  std::string DescribeCalls() const;

 protected:
  void Record(const Call& call);
  // CANCEL once the caller no longer waits for it.
  using IsCut = std::function<bool()>;
  AERROR Before(const Call& call, const IsCut& is_cut = {});
  AERROR After(const Call& call, const IsCut& is_cut = {});

 private:
  using Action = std::function<AERROR(const Call&, const IsCut&)>;
  struct Rule {
    Op op;
    std::string path;
    int times;
    bool after;
    Action action;
  };

  void Add(Rule rule);
  AERROR Apply(const Call& call, bool after, const IsCut& is_cut);

  mutable std::mutex mutex_;
  std::vector<Rule> rules_;
  std::vector<std::shared_ptr<Gate>> gates_;
  std::vector<Call> calls_;
};

}  // namespace test
