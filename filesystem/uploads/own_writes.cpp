#include "filesystem/uploads/own_writes.h"

#include <utility>

namespace {

constexpr std::chrono::minutes kRenamedAwayLife{3};
constexpr size_t kSentContents = 4, kFormerVersions = 4;

}  // namespace

void OwnWrites::NoteSent(SentContent content) {
  std::lock_guard lock(lock_);
  if (content.length() == 0 && !sent_.empty()) return;  // Any of them knows an empty file.
  if (sent_is_present_.exchange(true)) {
    if (content.length() <= sent_.back().length()) return;
    sent_.pop_back();
  } else if (sent_.size() >= kSentContents) {
    sent_.erase(sent_.begin());
  }
  sent_.push_back(std::move(content));
}

void OwnWrites::KeepSentContent(ICacheIO& present) {
  std::lock_guard lock(lock_);
  if (sent_is_present_.exchange(false)) sent_.back().KeepEnd(present);
}

std::vector<SentContent> OwnWrites::GetSentContents(ICacheIO& present) const {
  std::unique_lock lock(lock_);
  std::vector<SentContent> sent = sent_;
  const bool is_present = sent_is_present_;
  lock.unlock();
  if (is_present) sent.back().KeepEnd(present);
  return sent;
}

void OwnWrites::NoteFormerVersion(FileVersion version) {
  std::lock_guard lock(lock_);
  if (former_versions_.size() >= kFormerVersions) former_versions_.erase(former_versions_.begin());
  former_versions_.push_back(std::move(version));
}

std::vector<FileVersion> OwnWrites::former_versions() const {
  std::lock_guard lock(lock_);
  return former_versions_;
}

void OwnWrites::TakeOver(ServerCopy replaced) {
  std::lock_guard lock(lock_);
  sent_is_present_ = false;
  sent_ = std::move(replaced.sent);
  former_versions_ = std::move(replaced.versions);
}

void OwnWrites::Settle() {
  in_doubt_ = false;
  std::lock_guard lock(lock_);
  sent_is_present_ = false;
  sent_.clear();
  former_versions_.clear();
}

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
