#include "filesystem/uploads/own_writes.h"

#include <algorithm>
#include <utility>

namespace {

constexpr std::chrono::minutes kOwnWriteSettling{5};
constexpr std::chrono::minutes kRenamedAwayLife{3};

}  // namespace

void OwnWrites::NoteOwnUpload(long long size) {
  own_upload_size_ = size;
  own_upload_time_ = platform::Now();
}

void OwnWrites::ArmOwnWriteSettling() { settle_until_ = platform::Now() + kOwnWriteSettling; }

bool OwnWrites::IsSettling(long long size) const {
  const platform::TimePoint now = platform::Now();
  return size >= 0 && size == own_upload_size_ && now <= settle_until_.load() &&
         now - own_upload_time_.load() <= kOwnWriteSettling;
}

void OwnWrites::InheritLeftovers(const OwnWrites& replaced) {
  leftovers_until_ = std::max(leftovers_until(), replaced.leftovers_until());
  NoteChange();
}

void OwnWrites::Settle() { unsent_since_ = leftovers_until_ = older_leftovers_until_ = 0; }

void OwnWrites::SetRenamedAwayFromLeaf(const std::string& name) {
  std::lock_guard lock(lock_);
  renamed_away_leaf_ = name;
  renamed_away_at_ = platform::Now();
}

std::string OwnWrites::TakeRenamedAwayFromLeaf() {
  std::lock_guard lock(lock_);
  std::string name = std::exchange(renamed_away_leaf_, {});
  return platform::Now() - renamed_away_at_ <= kRenamedAwayLife ? name : std::string();
}
