// The open files of a drive, by the numbers that the kernel knows them by.
#pragma once

#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

struct _FS_HANDLE_EXT;

// Thread-safe. Numbers start at 1 and are never used twice.
class HandleTable {
 public:
  using Pointer = std::shared_ptr<_FS_HANDLE_EXT>;

  // Gives the handle its `id` and answers that.
  unsigned long long Add(Pointer handle);
  Pointer Find(unsigned long long id) const;
  Pointer Take(unsigned long long id);
  // Puts `replacement` in the place of `old`; false when that is no longer there.
  bool Replace(const Pointer& old, Pointer replacement);
  std::vector<Pointer> All() const;

 private:
  mutable std::mutex mutex_;
  std::unordered_map<unsigned long long, Pointer> handles_;
  unsigned long long last_id_ = 0;
};
