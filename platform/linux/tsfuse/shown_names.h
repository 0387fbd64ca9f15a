// A program can mean to replace or delete only what it has been shown. But before it asks for that,
// the kernel looks the name up itself, and that may be minutes later, when the folder is free
// again: what only this look finds is somebody else's. Nor can a volume of this kind refuse a taken
// name for `mv -n`, which therefore asks first whether there is one.
#pragma once

#include <sys/stat.h>

#include <array>
#include <deque>
#include <mutex>
#include <string>
#include <string_view>

#include "platform/linux/tsfuse/inode_table.h"

namespace platform::tsfuse {

// Thread-safe. Remembers what each thread was told of the last names that it has looked up.
class ShownNames {
 public:
  // A look-up is being answered; null: the name is free, as after the thread's own delete. True
  // when the thread was told otherwise before: the kernel must not keep the answer, so that it asks
  // again if this look was the program's own.
  bool NoteLookup(pid_t thread, InodeId folder, std::string_view name, const struct stat* found);
  // Whether only the last look-up has found what has the name, which was then the kernel's. What
  // another thread of the program was told, it has seen.
  bool IsUnseen(pid_t thread, InodeId folder, std::string_view name);
  // Whether the thread, which empties the file, means to make one: it has been told that the name
  // is free. Only once, as it is told otherwise now.
  bool MeansNewFile(pid_t thread, InodeId folder, std::string_view name);
  // The thread reads the folder, and sees what is there.
  void NoteRead(pid_t thread, InodeId folder);
  // The thread has opened the file, and sees what it reads: whether that is what its later delete
  // takes is for the drive to tell.
  void NoteOpened(pid_t thread, InodeId folder, std::string_view name);
  // A program of this machine has put an item there.
  void NoteTaken(InodeId folder, std::string_view name);
  void Clear();

 private:
  struct Answer {
    pid_t thread;
    InodeId folder;
    std::string name;
    dev_t version;  // 0: the name was free.
    bool is_unseen = false;
    bool was_free = false;  // Before the last look-up.
  };
  using Answers = std::deque<Answer>;  // The newest last.

  // Threads may share one, and then remember less.
  Answers& OfThread(pid_t thread) { return answers_[thread % answers_.size()]; }
  Answer* FindLocked(pid_t thread, InodeId folder, std::string_view name);

  std::mutex mutex_;
  std::array<Answers, 256> answers_;
};

}  // namespace platform::tsfuse
