// A place in the PathOpChain for work that the holder does itself. Construction waits for its turn;
// later operations on its paths wait until the ticket is destroyed.
#pragma once

#include <functional>
#include <string>
#include <utility>

#include "filesystem/serverops/path_op_chain.h"

class PathOpTicket {
 public:
  // For an upload to `path`.
  PathOpTicket(const std::string& scope, const std::string& path, unsigned long long max_ms)
      : PathOpTicket(PathOpChain::Instance().QueueUpload(scope, path)) {
    Wait(max_ms);
  }
  // For a move.
  PathOpTicket(const std::string& scope, const std::string& from_path, const std::string& to_path,
               unsigned long long max_ms)
      : PathOpTicket(PathOpChain::Instance().QueueCallerMove(scope, from_path, to_path)) {
    Wait(max_ms);
  }
  // Takes over a place that is reserved already (may be null), and does not wait.
  explicit PathOpTicket(PathOpChain::Entry entry) : entry_(std::move(entry)) {}

  PathOpTicket(const PathOpTicket&) = delete;
  PathOpTicket& operator=(const PathOpTicket&) = delete;
  ~PathOpTicket() { PathOpChain::Instance().Complete(entry_); }

  // Waits (again) for its turn and answers ready().
  bool Wait(unsigned long long max_ms, const std::function<bool()>& give_up = {}) {
    return ready_ = PathOpChain::Instance().WaitReady(entry_, max_ms, give_up);
  }
  // False when an earlier operation is still pending: it would undo the work, so don't do it.
  bool ready() const { return ready_; }
  const PathOpChain::Entry& entry() const { return entry_; }

 private:
  const PathOpChain::Entry entry_;
  bool ready_ = false;
};
