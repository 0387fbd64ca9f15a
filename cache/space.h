#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

namespace cache {

// Something that takes up cache space and may be able to give some back.
class SpaceUser {
 public:
  using Time = std::chrono::steady_clock::time_point;
  struct Chunk {
    long long number;
    Time last_use;
  };

  virtual std::vector<Chunk> EvictableChunks() = 0;
  virtual long long Evict(long long chunk) = 0;  // The bytes that went.

 protected:
  ~SpaceUser() = default;
};

// Keeps a cache within its limit, and leaves other programs some room on its disk, by evicting what
// was used least recently. What can't be evicted may exceed both. Whatever evicts must be called
// without a lock of a SpaceUser.
class Space {
 public:
  // Room for bytes about to be stored; it counts as used until it ends. May evict.
  class Reservation {
   public:
    Reservation(Space& space, long long bytes);
    Reservation(const Reservation&) = delete;
    Reservation& operator=(const Reservation&) = delete;
    ~Reservation() { space_.used_ -= bytes_; }

   private:
    Space& space_;
    const long long bytes_;
  };

  // `wake_watch` asks for a call of Trim, and a look at the disk, on another thread. Without a
  // `folder` on it, the disk doesn't count.
  Space(long long limit, std::function<void()> wake_watch, std::string folder = {});

  long long limit() const { return limit_; }

  // An eviction frees this much more than it must, so that it is seldom needed.
  long long slack() const;

  // How often the limit was reached. Staying near it, as a cache in use does, counts once.
  unsigned crossings() const { return crossings_; }

  void Add(const std::shared_ptr<SpaceUser>& user);
  void Remove(const SpaceUser* user);

  void Account(long long bytes) { used_ += bytes; }

  // Bytes were deleted or have become evictable.
  void NoteRelief();

  void Trim();

  // Whether unsent content may. Where it is what fills the disk, it leaves other programs the last
  // megabytes.
  bool MayGrow(long long bytes) const;

  // Evicts at least `bytes` if it can. False when nothing could go.
  bool EvictForFullDisk(long long bytes);

 private:
  void SpareDisk(long long bytes);
  void TrimLocked();
  long long EvictLocked(long long bytes);
  std::vector<std::shared_ptr<SpaceUser>> Users();

  const long long limit_;
  const std::function<void()> wake_watch_;
  const std::string folder_;

  std::atomic<long long> used_ = 0;
  // The limit, or more while unsent content fills the cache: each write would search it in vain.
  std::atomic<long long> trim_above_;
  std::atomic<long long> spare_disk_above_ = 0;  // Likewise, while it fills the disk.
  std::atomic<bool> at_limit_ = false;
  std::atomic<unsigned> crossings_ = 0;
  std::mutex evict_mutex_;

  std::mutex users_mutex_;
  std::unordered_map<const SpaceUser*, std::weak_ptr<SpaceUser>> users_;
};

}  // namespace cache
