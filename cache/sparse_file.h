#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>

#include "cache/folder.h"
#include "common/range_set.h"

namespace cache {

// One cache file, made when it is first needed. What was never written reads as zeros, also beyond
// its end. Results are 0 or an errno. Reads may run beside anything; changes come one at a time.
class SparseFile {
 public:
  explicit SparseFile(Folder& folder) : folder_(folder) {}
  SparseFile(const SparseFile&) = delete;
  SparseFile& operator=(const SparseFile&) = delete;
  ~SparseFile() { Close(); }

  long long length() const { return length_; }

  [[nodiscard]] int Read(Range range, char* buffer);
  // A failure leaves the length as it was, unless the disk refuses even that.
  [[nodiscard]] int Write(Range range, const char* data);
  [[nodiscard]] int Punch(Range range);
  [[nodiscard]] int SetLength(long long length);

  // Makes sure that the file is there. Empty on failure.
  std::string Path();

  // While this lives, reads need the path no more. Null on failure.
  Descriptor Hold();

  void Close();   // Until the next use.
  void Remove();  // Only the name goes: a hard link keeps the content.

 private:
  Descriptor OpenLocked();
  Descriptor Open();
  void CloseLocked();

  Folder& folder_;
  std::atomic<long long> length_ = 0;

  std::mutex mutex_;
  std::string path_;  // Empty while there is no file.
  std::weak_ptr<platform::UniqueFd> descriptor_;
};

}  // namespace cache
