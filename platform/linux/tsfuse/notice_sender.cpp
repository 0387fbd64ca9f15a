#include "platform/linux/tsfuse/notice_sender.h"

// No notice's result is looked at: it fails only when the kernel has already dropped the thing.

namespace platform::tsfuse {

void InvalidateAttributes(fuse_chan* channel, InodeId inode) {
  constexpr off_t kNoPages = -1;
  fuse_lowlevel_notify_inval_inode(channel, inode, kNoPages, 0);
}

NoticeSender::NoticeSender(fuse_chan* channel)
    : channel_(channel), thread_(&NoticeSender::Run, this) {}

NoticeSender::~NoticeSender() {
  {
    std::lock_guard lock(mutex_);
    stopped_ = true;
  }
  changed_.notify_one();
  thread_.join();
}

void NoticeSender::Send(std::vector<Notice> notices) {
  for (Notice& notice : notices) {
    InvalidateAttributes(channel_, notice.inode);
    if (notice.what == Stale::kAttributes) continue;
    std::lock_guard lock(mutex_);
    queue_.push_back(std::move(notice));
    changed_.notify_one();
  }
}

void NoticeSender::Run() {
  std::unique_lock lock(mutex_);
  for (;;) {
    changed_.wait(lock, [this] { return stopped_ || !queue_.empty(); });
    if (stopped_) return;
    const Notice notice = std::move(queue_.front());
    queue_.pop_front();
    lock.unlock();
    Deliver(notice);
    lock.lock();
  }
}

void NoticeSender::Deliver(const Notice& notice) const {
  if (notice.what == Stale::kName) {
    fuse_lowlevel_notify_inval_entry(channel_, notice.folder, notice.name.c_str(),
                                     notice.name.size());
  } else {
    fuse_lowlevel_notify_inval_inode(channel_, notice.inode, 0, 0);
  }
}

}  // namespace platform::tsfuse
