// The nodes that owe the server something, and the workers that run their jobs.
#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "common/async_obj.h"

class FileOperation;

// First in, first out, but never two nodes of one path at once, and never one node on two workers.
// Each worker is a job that occupies a thread of the meta queue until Stop. Thread-safe; the
// queue's lock is held while nodes build their paths, so callers hold no lock of a node.
class NodeQueue final : private IAsyncObj {
 public:
  using Node = std::shared_ptr<FileOperation>;

  // While held, the workers of every queue start nothing. Answers the previous value.
  static bool SetPickHoldForTest(bool hold);

  // False without a running meta queue.
  [[nodiscard]] bool Start(int workers);
  // No node is started any more; those that run go on to their end.
  void Stop();

  // The upload of a deleted file gives way to the next one of its path.
  void Add(Node node, const char* from);

  // The nodes that wait or run, once each, oldest first.
  std::vector<Node> Nodes() const;
  bool IsPathInWork(const std::string& path, const FileOperation* except) const;
  bool HasWaiting() const;  // Nodes that no worker has taken.
  // True when no node waits or runs; after Stop, when none runs.
  bool WaitUntilIdle(std::chrono::steady_clock::time_point deadline) const;

  // Lets go of the nodes that were never started.
  void Clear();

 private:
  void Process(void* context) override;
  void Canceled(void*) override {}

  Node TakeRunnable();
  bool MayStart(const Node& node) const;
  bool IsPathInWorkLocked(const std::string& path, const FileOperation* except) const;

  mutable std::mutex mutex_;
  std::condition_variable work_;
  mutable std::condition_variable idle_;
  std::deque<Node> waiting_;
  std::vector<Node> running_;
  bool stopped_ = false;
};
