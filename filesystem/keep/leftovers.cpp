#include "filesystem/keep/leftovers.h"

#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <stop_token>
#include <thread>
#include <utility>
#include <vector>

#include "common/path.h"
#include "filesystem/keep/keep_store.h"
#include "filesystem/keep/strays.h"
#include "filesystem/keep/unsent_record.h"

namespace tskeep {
namespace {

constexpr char kUnsentFolder[] = "unsent";
constexpr std::chrono::seconds kPauseForPrograms{1};

struct Leftover {
  std::string stem;
  UnsentFile file;
  std::string drive;
};

std::mutex g_mutex;
std::vector<Leftover> g_to_copy;
std::jthread g_copier;

Outcome KeepLeftover(const Leftover& leftover, Reader reader) {
  const UnsentFile& file = leftover.file;
  Request request = {file.path, file.size, file.server_id.empty()};
  request.drive = leftover.drive;
  request.may_be_damaged = file.may_be_damaged;
  const bool lost = access(file.cache_file.c_str(), F_OK) != 0;
  if (lost) {
    request.reader = [](const std::string&) { return AERROR::FILE_NOT_FOUND; };
  } else {
    request.source = file.cache_file;
    request.source_is_final = true;
    request.reader = std::move(reader);
  }
  const Outcome outcome = Keep(request);
  if (outcome.in_journal && (lost || !outcome.copy.empty())) RemoveUnsentPair(leftover.stem);
  return outcome;
}

// False at a stop.
bool Pause(const std::stop_token& stop) {
  std::mutex mutex;
  std::unique_lock lock(mutex);
  std::condition_variable_any().wait_for(lock, stop, kPauseForPrograms, [] { return false; });
  return !stop.stop_requested();
}

}  // namespace

int KeepLeftovers(const std::string& cache_folder) {
  std::lock_guard lock(g_mutex);
  const std::string folder = cache_folder.empty() ? "" : JoinPath(cache_folder, kUnsentFolder);
  // A drive may have had several cache folders, and each is asked about in turn.
  std::erase_if(g_to_copy,
                [&](const Leftover& earlier) { return earlier.stem.starts_with(folder); });
  int kept = 0;
  for (const std::string& stem : OpenUnsentFolder(folder)) {
    const Leftover leftover = {stem, ReadUnsentPair(stem), ConfiguredDrive()};
    const Outcome outcome = KeepLeftover(leftover, nullptr);
    kept += !outcome.copy.empty();
    if (outcome.reason == kNeedsCopy) g_to_copy.push_back(leftover);
  }
  return kept;
}

void StartCopyingLeftovers(platform::UniqueFd bare_folder) {
  std::lock_guard lock(g_mutex);
  if (g_to_copy.empty() && !bare_folder) return;
  g_copier = std::jthread([leftovers = std::exchange(g_to_copy, {}),
                           bare_folder = std::move(bare_folder)](std::stop_token stop) {
    const bool finished = KeepStrays(bare_folder, stop);
    for (const Leftover& leftover : leftovers) {
      if (stop.stop_requested()) return;
      KeepLeftover(leftover, [&](const std::string& target) {
        return CopyFile(leftover.file.cache_file, leftover.file.size, target, stop);
      });
    }
    if (finished) return;
    while (Pause(stop) && !KeepStrays(bare_folder, stop)) {
    }
  });
}

void StopCopyingLeftovers() {
  std::lock_guard lock(g_mutex);
  g_copier = {};
}

}  // namespace tskeep
