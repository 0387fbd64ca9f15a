#include "platform/linux/tsfuse/shown_names.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "platform/linux/tsfuse/moved_folders.h"
#include "platform/process.h"
#include "platform/unicode.h"

namespace platform::tsfuse {
namespace {

constexpr size_t kMostAnswers = 8;  // Of one thread.

}  // namespace

ShownNames::Answer* ShownNames::FindLocked(pid_t thread, InodeId folder, std::string_view name) {
  Answers& answers = OfThread(thread);
  const auto found = std::ranges::find_if(answers, [&](const Answer& answer) {
    return answer.thread == thread && answer.folder == folder && answer.name == name;
  });
  return found == answers.end() ? nullptr : &*found;
}

bool ShownNames::NoteLookup(pid_t thread, InodeId folder, std::string_view name,
                            const struct stat* found) {
  const dev_t version = found ? found->st_rdev : 0;
  std::lock_guard lock(mutex_);
  if (Answer* const answer = FindLocked(thread, folder, name)) {
    answer->is_unseen = found && answer->version != version;
    answer->was_free = found && answer->version == 0;
    // `mv` looks again when a name is taken, and then goes over whatever it is: what counts is what
    // was there when the user called it.
    if (!answer->is_unseen || !IsMover(thread)) answer->version = version;
    return answer->is_unseen;
  }
  Answers& answers = OfThread(thread);
  answers.push_back({thread, folder, std::string(name), version});
  if (answers.size() > kMostAnswers) answers.pop_front();
  return false;
}

bool ShownNames::IsUnseen(pid_t thread, InodeId folder, std::string_view name) {
  std::vector<pid_t> others;
  {
    std::lock_guard lock(mutex_);
    const Answer* const answer = FindLocked(thread, folder, name);
    if (!answer || !answer->is_unseen) return false;
    for (const Answers& answers : answers_) {
      for (const Answer& other : answers) {
        if (other.folder == folder && other.name == name && other.version == answer->version)
          others.push_back(other.thread);
      }
    }
  }
  const pid_t process = ProcessOfThread(thread);
  return std::ranges::none_of(
      others, [&](pid_t other) { return other != thread && ProcessOfThread(other) == process; });
}

bool ShownNames::MeansNewFile(pid_t thread, InodeId folder, std::string_view name) {
  std::lock_guard lock(mutex_);
  Answer* const answer = FindLocked(thread, folder, name);
  return answer && std::exchange(answer->was_free, false);
}

void ShownNames::Clear() {
  std::lock_guard lock(mutex_);
  for (Answers& answers : answers_) answers.clear();
}

void ShownNames::NoteRead(pid_t thread, InodeId folder) {
  std::lock_guard lock(mutex_);
  std::erase_if(OfThread(thread), [&](const Answer& answer) {
    return answer.thread == thread && answer.folder == folder;
  });
}

void ShownNames::NoteOpened(pid_t thread, InodeId folder, std::string_view name) {
  std::lock_guard lock(mutex_);
  std::erase_if(OfThread(thread), [&](const Answer& answer) {
    return answer.thread == thread && answer.folder == folder && answer.name == name;
  });
}

void ShownNames::NoteTaken(InodeId folder, std::string_view name) {
  const std::string any_spelling = ToLower(name);
  std::lock_guard lock(mutex_);
  for (Answers& answers : answers_) {
    std::erase_if(answers, [&](const Answer& answer) {
      return answer.folder == folder && ToLower(answer.name) == any_spelling;
    });
  }
}

}  // namespace platform::tsfuse
