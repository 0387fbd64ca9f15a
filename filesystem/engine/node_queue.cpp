#include "filesystem/engine/node_queue.h"

#include <algorithm>
#include <atomic>
#include <unordered_set>

#include "common/log.h"
#include "filesystem/base/bindings.h"
#include "filesystem/operations/file_operation.h"

namespace {

std::atomic<bool> g_pick_hold = false;
constexpr std::chrono::milliseconds kPickHoldCheck{100};

}  // namespace

bool NodeQueue::SetPickHoldForTest(bool hold) { return g_pick_hold.exchange(hold); }

bool NodeQueue::Start(int workers) {
  if (!IsMetaQueueBound()) return false;
  for (int i = 0; i < workers; ++i) {
    if (QueueAsyncMeta(this, nullptr, ASYNCQ_PRIORITY::kNormal) != AERROR::SUCCESS) return false;
  }
  return true;
}

void NodeQueue::Stop() {
  std::lock_guard lock(mutex_);
  stopped_ = true;
  work_.notify_all();
  idle_.notify_all();
}

void NodeQueue::Add(Node node, const char* from) {
  const std::string path = node->BuildPath('/');
  std::unique_lock lock(mutex_);
  TS_LOG(DEBUG, kLogFileSystem, "QSTARVE-ENQUEUE path=%s queue_size_before=%zu working=%zu from=%s",
         path.c_str(), waiting_.size(), running_.size(), from ? from : "");
  const auto deleted = std::ranges::find_if(running_, [&](const Node& other) {
    return other->IsUnlinked() && other != node && other->BuildPath('/') == path;
  });
  const Node former = deleted == running_.end() ? nullptr : *deleted;
  waiting_.push_back(std::move(node));
  work_.notify_one();
  lock.unlock();
  if (former) former->GiveWay({.name_wanted = true});
}

void NodeQueue::Process(void*) {
  while (const Node node = TakeRunnable()) {
    node->ProcessJobs();
    std::lock_guard lock(mutex_);
    std::erase(running_, node);
    // This worker goes on with one node; the end of this run may have freed a second.
    if (waiting_.size() > 1) work_.notify_one();
    if (running_.empty()) idle_.notify_all();
  }
}

// Waits for one; null once the queue is stopped.
NodeQueue::Node NodeQueue::TakeRunnable() {
  std::unique_lock lock(mutex_);
  while (!stopped_) {
    if (g_pick_hold) {
      work_.wait_for(lock, kPickHoldCheck);
      continue;
    }
    const auto next =
        std::ranges::find_if(waiting_, [this](const Node& node) { return MayStart(node); });
    if (next == waiting_.end()) {
      work_.wait(lock);
      continue;
    }
    TS_LOG(DEBUG, kLogFileSystem, "QSTARVE-PICK path=%s queue_remaining=%zu working_before=%zu",
           (*next)->BuildPath('/').c_str(), waiting_.size() - 1, running_.size());
    running_.push_back(std::move(*next));
    waiting_.erase(next);
    return running_.back();
  }
  return nullptr;
}

bool NodeQueue::MayStart(const Node& node) const {
  return running_.empty() || (std::ranges::count(running_, node) == 0 &&
                              !IsPathInWorkLocked(node->BuildPath('/'), nullptr));
}

bool NodeQueue::IsPathInWorkLocked(const std::string& path, const FileOperation* except) const {
  return std::ranges::any_of(running_, [&](const Node& node) {
    return node.get() != except && node->BuildPath('/') == path;
  });
}

bool NodeQueue::IsPathInWork(const std::string& path, const FileOperation* except) const {
  std::lock_guard lock(mutex_);
  return IsPathInWorkLocked(path, except);
}

bool NodeQueue::HasWaiting() const {
  std::lock_guard lock(mutex_);
  return !waiting_.empty();
}

std::vector<NodeQueue::Node> NodeQueue::Nodes() const {
  std::lock_guard lock(mutex_);
  std::vector<Node> nodes = running_;
  std::unordered_set<Node> seen(nodes.begin(), nodes.end());
  for (const Node& node : waiting_) {
    if (seen.insert(node).second) nodes.push_back(node);
  }
  return nodes;
}

bool NodeQueue::WaitUntilIdle(std::chrono::steady_clock::time_point deadline) const {
  std::unique_lock lock(mutex_);
  return idle_.wait_until(lock, deadline,
                          [this] { return running_.empty() && (stopped_ || waiting_.empty()); });
}

void NodeQueue::Clear() {
  std::deque<Node> dropped;  // They end outside the lock.
  std::lock_guard lock(mutex_);
  dropped.swap(waiting_);
}
