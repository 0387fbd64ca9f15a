/*
 * Steers the calls that reach a test server by a list of rules. Before and After both go through
 * Apply, which takes the rules that match a call and runs their actions; Fail, Delay, Hold and the
 * hooks differ only in the action they add. A Gate is an action that blocks until the test opens
 * it. Actions run without the script's lock, so a held call doesn't keep others from coming in or
 * a test from healing the server.
 */
#include "filesystem/tests/call_script.h"

#include <thread>

namespace test {
namespace {

using namespace std::chrono_literals;

bool Matches(const Call& call, Op op, const std::string& path) {
  return (op == Op::kAny || op == call.op) && (path == CallScript::kAnyPath || path == call.path);
}

}  // namespace

bool Gate::WaitForArrival(int count) {
  std::unique_lock lock(mutex_);
  return changed_.wait_for(lock, 30s, [&] { return arrived_ >= count; });
}

void Gate::Open() { Fail(AERROR::SUCCESS); }

void Gate::Fail(AERROR result) {
  std::lock_guard lock(mutex_);
  // The first result stays: Heal opens all gates, and must not turn a Fail that came earlier into
  // a success.
  if (open_) return;
  open_ = true;
  result_ = result;
  changed_.notify_all();
}

AERROR Gate::Pass(const std::function<bool()>& is_cut) {
  std::unique_lock lock(mutex_);
  // Counted even if the gate is open, so WaitForArrival also sees calls that pass at once.
  ++arrived_;
  changed_.notify_all();
  // Reached after Fail, too: its result is only for those who were waiting.
  if (open_) return AERROR::SUCCESS;
  // Nobody notifies the gate when a caller gives up, so it asks every 5 ms. `is_cut` runs under
  // the gate's lock and must not use the gate.
  while (!changed_.wait_for(lock, 5ms, [this] { return open_; })) {
    if (is_cut && is_cut()) return AERROR::CANCEL;
  }
  return result_;
}

void CallScript::Fail(Op op, AERROR result, int times, const std::string& path) {
  Add({op, path, times, false, [result](auto&, auto&) { return result; }});
}

void CallScript::FailAfterDoing(Op op, AERROR result, int times, const std::string& path) {
  Add({op, path, times, true, [result](auto&, auto&) { return result; }});
}

void CallScript::Delay(Op op, std::chrono::milliseconds time) {
  OnCall(op, [time](const Call&) {
    std::this_thread::sleep_for(time);
    return AERROR::SUCCESS;
  });
}

std::shared_ptr<Gate> CallScript::Hold(Op op, const std::string& path, int times) {
  const auto gate = std::make_shared<Gate>();
  // Gate and rule go in under one lock, so that Heal finds both or neither. Add would lock the
  // same mutex again.
  std::lock_guard lock(mutex_);
  gates_.push_back(gate);
  rules_.push_back(
      {op, path, times, false, [gate](auto&, auto& is_cut) { return gate->Pass(is_cut); }});
  return gate;
}

std::shared_ptr<Gate> CallScript::HoldAnswer(Op op, const std::string& path, int times,
                                             bool hangs) {
  const auto gate = std::make_shared<Gate>();
  std::lock_guard lock(mutex_);
  gates_.push_back(gate);
  rules_.push_back({op, path, times, true, [gate, hangs](auto&, auto& is_cut) {
                      // An empty IsCut means that closing the handle changes nothing, and only the
                      // gate ends the call.
                      return gate->Pass(hangs ? IsCut() : is_cut);
                    }});
  return gate;
}

void CallScript::OnCall(Op op, std::function<AERROR(const Call&)> hook) {
  Add({op, kAnyPath, kAlways, false, [hook](const Call& call, auto&) { return hook(call); }});
}

void CallScript::OnAnswer(Op op, std::function<AERROR(const Call&)> hook) {
  Add({op, kAnyPath, kAlways, true, [hook](const Call& call, auto&) { return hook(call); }});
}

void CallScript::Add(Rule rule) {
  std::lock_guard lock(mutex_);
  rules_.push_back(std::move(rule));
}

void CallScript::Heal() {
  std::lock_guard lock(mutex_);
  rules_.clear();
  for (const auto& gate : gates_) gate->Open();
  gates_.clear();
}

AERROR CallScript::Before(const Call& call, const IsCut& is_cut) {
  return Apply(call, false, is_cut);
}

AERROR CallScript::After(const Call& call, const IsCut& is_cut) {
  return Apply(call, true, is_cut);
}

// In the order in which they were given; the first failure spares the later ones.
AERROR CallScript::Apply(const Call& call, bool after, const IsCut& is_cut) {
  std::unique_lock lock(mutex_);
  // The count is fixed at the start, so a rule that an action adds waits for the next call. The
  // second check is for Heal, which may empty the list meanwhile.
  for (size_t i = 0, count = rules_.size(); i < count && i < rules_.size(); ++i) {
    Rule& rule = rules_[i];
    // Used-up rules stay in the list with 0 times, which keeps the index right while the lock is
    // released.
    if (rule.after != after || rule.times == 0 || !Matches(call, rule.op, rule.path)) continue;
    --rule.times;
    // A copy, because without the lock the list may grow or be cleared, and `rule` would then
    // point nowhere.
    const Action action = rule.action;
    lock.unlock();
    if (const AERROR result = action(call, is_cut)) return result;
    lock.lock();
  }
  return AERROR::SUCCESS;
}

void CallScript::Record(const Call& call) {
  std::lock_guard lock(mutex_);
  calls_.push_back(call);
}

std::vector<Call> CallScript::Calls(Op op, const std::string& path) const {
  std::lock_guard lock(mutex_);
  std::vector<Call> matching;
  for (const Call& call : calls_) {
    // The drive asks for the quota by the clock, which would upset every count.
    if (Matches(call, op, path) && (call.op != Op::kQuota || op == Op::kQuota)) {
      matching.push_back(call);
    }
  }
  return matching;
}

void CallScript::ForgetCalls() {
  std::lock_guard lock(mutex_);
  calls_.clear();
}

std::string CallScript::DescribeCalls() const {
  // In the order of Op, whose value is the index; a new kind needs its name at the same place.
  constexpr const char* kNames[] = {"any",  "list",  "info",   "read",     "upload",
                                    "move", "mkdir", "delete", "set time", "quota"};
  std::string text;
  for (const Call& call : Calls()) {
    text += kNames[static_cast<int>(call.op)] + (" /" + call.path);
    text += call.target.empty() ? "\n" : " -> /" + call.target + "\n";
  }
  return text;
}

}  // namespace test
