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
      : PathOpTicket(PathOpChain::Instance().QueueUpload(scope, path), max_ms) {}
  // For a move.
  PathOpTicket(const std::string& scope, const std::string& from_path, const std::string& to_path,
               unsigned long long max_ms)
      : PathOpTicket(PathOpChain::Instance().QueueCallerMove(scope, from_path, to_path), max_ms) {}
  // Takes over a place that is reserved already; may be null.
  PathOpTicket(PathOpChain::Entry entry, unsigned long long max_ms,
               const std::function<bool()>& give_up = {})
      : entry_(std::move(entry)),
        ready_(PathOpChain::Instance().WaitReady(entry_, max_ms, give_up)) {}

  PathOpTicket(const PathOpTicket&) = delete;
  PathOpTicket& operator=(const PathOpTicket&) = delete;
  ~PathOpTicket() { PathOpChain::Instance().Complete(entry_); }

  // False when an earlier operation is still pending: it would undo the work, so don't do it.
  bool ready() const { return ready_; }

 private:
  const PathOpChain::Entry entry_;
  const bool ready_;
};
