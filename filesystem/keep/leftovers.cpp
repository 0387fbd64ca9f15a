#include "filesystem/keep/leftovers.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <mutex>
#include <stop_token>
#include <thread>
#include <vector>

#include "common/path.h"
#include "filesystem/keep/keep_store.h"
#include "filesystem/keep/unsent_record.h"
#include "platform/disk.h"
#include "platform/unique_fd.h"

namespace tskeep {
namespace {

constexpr char kUnsentFolder[] = "unsent";
constexpr long long kCopyPiece = 1 << 20;

struct Leftover {
  std::string stem;
  UnsentFile file;
  std::string drive;
};

std::mutex g_mutex;
std::vector<Leftover> g_to_copy;
std::jthread g_copier;

AERROR CopyData(const UnsentFile& file, const std::string& target, const std::stop_token& stop) {
  const platform::UniqueFd from(open(file.cache_file.c_str(), O_RDONLY | O_CLOEXEC));
  const platform::UniqueFd to(open(target.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
  if (!from || !to) return AERROR::FILE_OPEN_FAILED;
  std::vector<char> piece(kCopyPiece);
  for (long long offset = 0; offset < file.size; offset += kCopyPiece) {
    if (stop.stop_requested()) return AERROR::CANCEL;
    const long long length = std::min(kCopyPiece, file.size - offset);
    if (platform::ReadAt(from.get(), piece.data(), length, offset) != length) {
      return AERROR::FILE_READ_FAILED;
    }
    if (platform::WriteAt(to.get(), piece.data(), length, offset) != 0) {
      return AERROR::FILE_WRITE_FAILED;
    }
  }
  return AERROR::SUCCESS;
}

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

void StartCopyingLeftovers() {
  std::lock_guard lock(g_mutex);
  if (g_to_copy.empty()) return;
  g_copier = std::jthread([leftovers = std::exchange(g_to_copy, {})](std::stop_token stop) {
    for (const Leftover& leftover : leftovers) {
      if (stop.stop_requested()) return;
      KeepLeftover(leftover, [&](const std::string& target) {
        return CopyData(leftover.file, target, stop);
      });
    }
  });
}

void StopCopyingLeftovers() {
  std::lock_guard lock(g_mutex);
  g_copier = {};
}

}  // namespace tskeep
