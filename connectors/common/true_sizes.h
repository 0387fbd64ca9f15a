#pragma once

#include <algorithm>
#include <atomic>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <unordered_map>
#include <utility>
#include <vector>

#include "common/aerror.h"
#include "common/host_interfaces.h"

// Shown for a file that can't be read at all: so no program takes an empty copy for a complete one.
inline constexpr long long kUnreadableSize = 1;

// What a read gives of files of which listings tell another size, or none. Hosts never read a file
// of size 0, and end every other where its record says; so a connector that can't rely on a listed
// size asks for the file itself, and shows what it has learned for as long as the listing says of
// the file what it said then. Thread-safe.
class TrueSizes {
 public:
  struct Content {
    long long size = 0;
    std::string time;  // empty: as listed
  };

  std::optional<Content> Find(const std::string& id, const std::string& listed) const {
    const std::lock_guard lock(mutex_);
    const auto known = files_.find(id);
    if (known == files_.end() || known->second.listed != listed) return std::nullopt;
    return known->second.content;
  }

  void Learn(const std::string& id, std::string listed, Content content) {
    const std::lock_guard lock(mutex_);
    files_[id] = {std::move(listed), std::move(content)};
  }

  // A read has told the size of the whole file. False from HasRead means that the last one told
  // another.
  void NoteRead(const std::string& id, long long size) { Note(id, {size, false}); }
  bool HasRead(const std::string& id, long long size) const {
    const std::lock_guard lock(mutex_);
    const auto read = read_.find(id);
    return read == read_.end() || read->second.size == size;
  }

  bool WasRead(const std::string& id) const {
    const std::lock_guard lock(mutex_);
    return read_.contains(id);
  }

  void ForgetRead(const std::string& id) {
    const std::lock_guard lock(mutex_);
    read_.erase(id);
  }

  // The same of a file of which reads don't tell it, so that it had to be asked for.
  void NoteMeasured(const std::string& id, long long size) { Note(id, {size, true}); }
  std::optional<long long> Measured(const std::string& id) const {
    const std::lock_guard lock(mutex_);
    const auto read = read_.find(id);
    if (read == read_.end() || !read->second.measured) return std::nullopt;
    return read->second.size;
  }

  // For a look-up that doesn't know what the listing said: changes only what was learned before.
  void Update(const std::string& id, Content content) {
    const std::lock_guard lock(mutex_);
    if (const auto known = files_.find(id); known != files_.end()) {
      known->second.content = std::move(content);
    }
  }

 private:
  struct File {
    std::string listed;
    Content content;
  };

  struct ReadSize {
    long long size = 0;
    bool measured = false;
  };

  void Note(const std::string& id, ReadSize read) {
    constexpr size_t kMost = 1000;  // Who is surprised by a size asks at once.
    const std::lock_guard lock(mutex_);
    if (read_.size() >= kMost) read_.clear();
    read_[id] = read;
  }

  mutable std::mutex mutex_;
  std::unordered_map<std::string, File> files_;
  std::unordered_map<std::string, ReadSize> read_;
};

// Learns from a read how long the file is: from what comes before the bytes, or else, if `counts`,
// by taking all of them.
struct SizeGauge final : IFetchCallback {
  void FetchVersion(long long whole, const std::string&) override { told = whole; }
  AERROR FetchWrite(long long, const char*, long length, long*) override {
    counted += length;
    return counts && told < 0 ? AERROR::SUCCESS : AERROR::READ_CANCELED;
  }
  long long size() const { return told < 0 ? counted : told; }

  bool counts = false;
  long long told = -1, counted = 0;
};

// Hands a download on, and hears how long the whole file is. Where the server doesn't tell, as of a
// page that it makes on demand, that must have been measured: or the file would pass for complete
// where its listing ends.
class SizeListener final : public IFetchCallback {
 public:
  // `on_told` is called at each answer, when its size is noted.
  SizeListener(
      IFetchCallback& sink, TrueSizes& sizes, const std::string& id,
      std::function<void()> on_told = [] {})
      : sink_(sink),
        sizes_(sizes),
        id_(id),
        on_told_(std::move(on_told)),
        measured_(sizes.Measured(id)) {}

  AERROR FetchWrite(long long offset, const char* data, long length, long* written) override {
    return untold_ ? AERROR::READ_CANCELED : sink_.FetchWrite(offset, data, length, written);
  }
  void FetchVersion(long long size, const std::string& tag) override {
    if (size >= 0) sizes_.NoteRead(id_, size);
    on_told_();
    untold_ = size < 0 && !measured_;
    if (!untold_) sink_.FetchVersion(size < 0 ? *measured_ : size, tag);
  }

  // Then the caller measures the file, and downloads again.
  bool untold() const { return untold_; }
  void set_measured(long long size) { measured_ = size; }

 private:
  IFetchCallback& sink_;
  TrueSizes& sizes_;
  const std::string id_;
  const std::function<void()> on_told_;
  std::optional<long long> measured_;
  bool untold_ = false;
};

// Runs `act`, which must not throw, for each item, several at a time: one request a file would take
// minutes in a large folder. Gives the first failure, after which no further item is begun.
template <class Item, class Act>
AERROR ForEachAtOnce(std::vector<Item>& items, const Act& act) {
  constexpr size_t kMostThreads = 8;
  std::atomic<size_t> next = 0;
  std::atomic<AERROR> result = AERROR::SUCCESS;
  const auto work = [&] {
    for (size_t n = next++; n < items.size() && result == AERROR::SUCCESS; n = next++) {
      if (const AERROR failed = act(items[n]); failed != AERROR::SUCCESS) result = failed;
    }
  };
  {
    std::vector<std::jthread> threads;
    while (threads.size() + 1 < std::min(items.size(), kMostThreads)) threads.emplace_back(work);
    work();
  }
  return result;
}
