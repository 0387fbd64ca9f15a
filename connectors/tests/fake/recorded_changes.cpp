#include "connectors/tests/fake/recorded_changes.h"

#include <algorithm>
#include <utility>

#include "tests/support/support.h"

namespace fake {

AERROR RecordedChanges::Added(const char* parent_id, const _FS_FILE_V2* file) {
  {
    const std::lock_guard lock(mutex_);
    last_added_ = *file;
  }
  return Write(std::string("Added ") + parent_id + " " + file->name);
}

AERROR RecordedChanges::Removed(const char* parent_id, const char*, char, const char* id,
                                const char* name) {
  return Write(std::string("Removed ") + parent_id + " " + id +
               (name ? std::string(" ") + name : ""));
}

AERROR RecordedChanges::Changed(const char* id, const _FS_FILE_V2*) {
  return Write(std::string("Changed ") + id);
}

AERROR RecordedChanges::Refresh(const char* id) { return Write(std::string("Refresh ") + id); }

std::vector<std::string> RecordedChanges::Take() {
  const std::lock_guard lock(mutex_);
  return std::exchange(lines_, {});
}

bool RecordedChanges::Await(const std::string& line) const {
  return test::Eventually([&] {
    const std::lock_guard lock(mutex_);
    return std::ranges::count(lines_, line) > 0;
  });
}

_FS_FILE_V2 RecordedChanges::last_added() const {
  const std::lock_guard lock(mutex_);
  return last_added_;
}

AERROR RecordedChanges::Write(std::string line) {
  const std::lock_guard lock(mutex_);
  lines_.push_back(std::move(line));
  return AERROR::SUCCESS;
}

}  // namespace fake
