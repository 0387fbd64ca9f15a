// Small things that a node remembers of its own uploads and renames.
#include <utility>

#include "common/text.h"
#include "filesystem/uploads/file_upload.h"
#include "platform/clock.h"

namespace {

constexpr std::chrono::minutes kOwnWriteSettling{5};
constexpr std::chrono::minutes kRenamedAwayLife{3};

}  // namespace

void FileUpload::NoteOwnUpload(long long size) {
  own_upload_size_ = size;
  own_upload_time_ = platform::Now();
}

// Only the watch after a failed in-place upload arms it, so the server is known to write in place.
void FileUpload::ArmOwnWriteSettling() { settle_until_ = platform::Now() + kOwnWriteSettling; }

bool FileUpload::IsOwnWriteSettling(long long size) {
  const platform::TimePoint now = platform::Now();
  return size >= 0 && size == own_upload_size_ && now <= settle_until_.load() &&
         now - own_upload_time_.load() <= kOwnWriteSettling;
}

void FileUpload::SetRenamedAwayFromLeaf(const std::string& name) {
  std::lock_guard lock(job_lock_);
  renamed_away_leaf_ = name;
  renamed_away_at_ = platform::Now();
}

std::string FileUpload::TakeRenamedAwayFromLeaf() {
  std::lock_guard lock(job_lock_);
  std::string name = std::exchange(renamed_away_leaf_, {});
  return platform::Now() - renamed_away_at_ <= kRenamedAwayLife ? name : std::string();
}

std::chrono::steady_clock::time_point FileUpload::GetTransferCallbackCheckpoint() {
  return transfer_checkpoint_;
}

void FileUpload::SetTransferCallbackCheckpoint(std::chrono::steady_clock::time_point time) {
  transfer_checkpoint_ = time;
}
