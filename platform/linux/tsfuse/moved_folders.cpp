#include "platform/linux/tsfuse/moved_folders.h"

#include "platform/process.h"

namespace platform::tsfuse {

void MovedFolders::KeepToFirstRead(pid_t process, const std::string& folder,
                                   std::vector<DirEntry>& entries) {
  const auto is_mover = [](pid_t id) { return ProcessName(id) == "mv"; };
  if (!is_mover(process)) return;
  std::lock_guard lock(mutex_);
  if (!read_by_.contains(process)) {
    std::erase_if(read_by_, [&](const auto& mover) { return !is_mover(mover.first); });
  }
  const auto [first_read, is_first] = read_by_[process].try_emplace(folder);
  Names& names = first_read->second;
  if (is_first) {
    for (const DirEntry& entry : entries) names.insert(entry.name);
  } else {
    std::erase_if(entries, [&](const DirEntry& entry) { return !names.contains(entry.name); });
  }
}

void MovedFolders::ForgetRead(pid_t process, const std::string& folder) {
  std::lock_guard lock(mutex_);
  if (const auto mover = read_by_.find(process); mover != read_by_.end())
    mover->second.erase(folder);
}

}  // namespace platform::tsfuse
