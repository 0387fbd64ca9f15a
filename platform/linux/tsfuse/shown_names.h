// A program can mean to replace only what it has been shown. Before it asks for a rename, the
// kernel looks the new name up itself: a file that only this look finds, after the program has
// heard that the name is free, is somebody else's. `mv -n` is such a program, as no volume of this
// kind can refuse a taken name for it.
#pragma once

#include <sys/types.h>

#include <array>
#include <cstddef>
#include <mutex>
#include <string>
#include <string_view>

#include "platform/linux/tsfuse/inode_table.h"

namespace platform::tsfuse {

// Thread-safe. Remembers what threads were told lately.
class FreeNames {
 public:
  // A thread's look-up has found the name, or that it is free. True when that has just changed: the
  // kernel must not keep the answer, so that a rename looks again if the program has asked for it.
  bool NoteLookup(pid_t thread, InodeId folder, std::string_view name, bool found);
  // Whether only the last look-up has found it, which is then the kernel's own.
  bool HasTurnedUp(pid_t thread, InodeId folder, std::string_view name);
  // The thread reads the folder, and sees what is there.
  void NoteRead(pid_t thread, InodeId folder);
  // A program of this machine has put an item there.
  void NoteTaken(InodeId folder, std::string_view name);

 private:
  struct Answer {
    pid_t thread = 0;
    InodeId folder = 0;
    std::string name;
    bool has_turned_up = false;
  };

  Answer* FindLocked(pid_t thread, InodeId folder, std::string_view name);

  std::mutex mutex_;
  std::array<Answer, 256> answers_;
  size_t next_ = 0;  // The oldest.
};

}  // namespace platform::tsfuse
