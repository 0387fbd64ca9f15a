#include "filesystem/uploads/upload_hold.h"

#include "filesystem/base/interruptible_wait.h"
#include "filesystem/uploads/file_upload.h"

namespace {

thread_local const UploadHold* t_innermost = nullptr;

}  // namespace

UploadHold::UploadHold(FileUpload& node) : node_(node), outer_(t_innermost) {
  t_innermost = this;
  ++node_.holds_;
}

UploadHold::~UploadHold() {
  t_innermost = outer_;
  std::lock_guard lock(node_.job_lock_);
  --node_.holds_;
  node_.jobs_changed_.notify_all();
}

int UploadHold::CountOnThisThread(const FileUpload& node) {
  int count = 0;
  for (const UploadHold* hold = t_innermost; hold; hold = hold->outer_) {
    count += &hold->node_ == &node;
  }
  return count;
}

// The node itself or a folder above it that another thread holds. A holder looks at our jobs under
// our job lock after it has taken its hold: so it either stops the upload or sees it running.
std::shared_ptr<FileUpload> FileUpload::FindHolderLocked() {
  for (std::shared_ptr<FileUpload> node = shared_from_this(); node; node = node->GetParentNode()) {
    if (node->holds_ > UploadHold::CountOnThisThread(*node)) return node;
  }
  return nullptr;
}

// Waits until an upload may start: nothing holds the node and `busy` is false. That stays so for as
// long as `lock` is kept.
bool FileUpload::WaitUnheld(Lock& lock, unsigned long long ms, const std::function<bool()>& busy) {
  using std::chrono::milliseconds;
  const auto deadline = std::chrono::steady_clock::now() + (ms ? milliseconds(ms) : kNoTimeLimit);
  const auto wait = [&](FileUpload& node, Lock& node_lock, const auto& done) {
    const auto left = std::chrono::ceil<milliseconds>(deadline - std::chrono::steady_clock::now());
    return done() ||
           WaitInterruptibly(node.jobs_changed_, node_lock, left, done) == WaitResult::kDone;
  };

  for (;;) {
    if (!wait(*this, lock, [&] { return !busy(); })) return false;
    const std::shared_ptr<FileUpload> holder = FindHolderLocked();
    if (!holder) return true;
    lock.unlock();
    Lock holder_lock(holder->job_lock_);
    const bool released = wait(*holder, holder_lock, [&] {
      return holder->holds_ <= UploadHold::CountOnThisThread(*holder);
    });
    holder_lock.unlock();
    lock.lock();
    if (!released) return false;
  }
}
