#include "filesystem/engine/rename_over_table.h"

#include <algorithm>

#include "common/log.h"
#include "filesystem/base/interruptible_wait.h"

namespace {

constexpr std::chrono::seconds kLongestWait{30};

}  // namespace

RenameOverTable::Guard::Guard(RenameOverTable& table, const std::string& path) : table_(table) {
  std::lock_guard lock(table_.mutex_);
  entry_ = table_.entries_.emplace(path, std::this_thread::get_id());
}

RenameOverTable::Guard::~Guard() {
  std::lock_guard lock(table_.mutex_);
  table_.entries_.erase(entry_);
  table_.ended_.notify_all();
}

void RenameOverTable::WaitSettled(const std::string& path, const char* operation,
                                  const std::string& process) {
  const auto settled = [&] {
    const auto [first, last] = entries_.equal_range(path);
    return std::all_of(
        first, last, [](const auto& entry) { return entry.second == std::this_thread::get_id(); });
  };
  std::unique_lock lock(mutex_);
  if (settled()) return;
  TS_LOG(
      MESSAGE, kLogFileSystem,
      "RENAME-OVER-WAIT op=%s path=%s process=%s -- a rename-over has freed this name and not yet "
      "put the source there; waiting so the name is not seen missing (tessara3#1358)",
      operation, path.c_str(), process.c_str());
  const auto start = std::chrono::steady_clock::now();
  const bool done = WaitInterruptibly(ended_, lock, kLongestWait, settled) == WaitResult::kDone;
  const long long waited =
      (std::chrono::steady_clock::now() - start) / std::chrono::milliseconds(1);
  TS_LOG_AT(done ? LOGLEVEL::MESSAGE : LOGLEVEL::WARNING, kLogFileSystem,
            "RENAME-OVER-WAIT-%s op=%s path=%s waited_ms=%lld (tessara3#1358)",
            done ? "DONE" : "TIMEOUT", operation, path.c_str(), waited);
}
