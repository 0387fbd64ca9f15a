#include "platform/linux/tsfuse/moved_folders.h"

#include <utility>

#include "platform/process.h"

namespace platform::tsfuse {

bool IsMover(pid_t process) { return CommandName(process) == "mv"; }

void MovedFolders::KeepToFirstRead(pid_t process, const std::string& folder,
                                   std::vector<DirEntry>& entries) {
  if (!IsMover(process)) return;
  std::string started = ProcessStart(process);
  std::lock_guard lock(mutex_);
  if (!movers_.contains(process))
    std::erase_if(movers_, [](const auto& mover) { return !IsMover(mover.first); });
  Mover& mover = movers_[process];
  if (mover.started != started) mover = {std::move(started), {}};
  const auto [first_read, is_first] = mover.read.try_emplace(folder);
  Names& names = first_read->second;
  if (is_first) {
    for (const DirEntry& entry : entries) names.insert(entry.name);
  } else {
    std::erase_if(entries, [&](const DirEntry& entry) { return !names.contains(entry.name); });
  }
}

void MovedFolders::ForgetRead(pid_t process, const std::string& folder) {
  std::lock_guard lock(mutex_);
  if (const auto mover = movers_.find(process); mover != movers_.end())
    mover->second.read.erase(folder);
}

}  // namespace platform::tsfuse
