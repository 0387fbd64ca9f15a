#include "platform/linux/tsfuse/free_names.h"

#include <algorithm>

namespace platform::tsfuse {

FreeNames::Answer* FreeNames::FindLocked(pid_t thread, InodeId folder, std::string_view name) {
  const auto found = std::ranges::find_if(answers_, [&](const Answer& answer) {
    return answer.thread == thread && answer.folder == folder && answer.name == name;
  });
  return found == answers_.end() ? nullptr : &*found;
}

bool FreeNames::NoteLookup(pid_t thread, InodeId folder, std::string_view name, bool found) {
  std::lock_guard lock(mutex_);
  Answer* const answer = FindLocked(thread, folder, name);
  if (!found) {
    (answer ? *answer : answers_[next_++ % answers_.size()]) = {thread, folder, std::string(name)};
    return false;
  }
  if (!answer) return false;
  const bool is_seen = answer->has_turned_up;  // The last look-up was the program's own.
  if (is_seen)
    *answer = {};
  else
    answer->has_turned_up = true;
  return !is_seen;
}

bool FreeNames::HasTurnedUp(pid_t thread, InodeId folder, std::string_view name) {
  std::lock_guard lock(mutex_);
  const Answer* const answer = FindLocked(thread, folder, name);
  return answer && answer->has_turned_up;
}

void FreeNames::NoteRead(pid_t thread, InodeId folder) {
  std::lock_guard lock(mutex_);
  for (Answer& answer : answers_) {
    if (answer.thread == thread && answer.folder == folder) answer = {};
  }
}

void FreeNames::NoteTaken(InodeId folder, std::string_view name) {
  std::lock_guard lock(mutex_);
  for (Answer& answer : answers_) {
    if (answer.folder == folder && answer.name == name) answer = {};
  }
}

}  // namespace platform::tsfuse
