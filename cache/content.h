#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "cache/space.h"
#include "cache/sparse_file.h"
#include "common/aerror.h"
#include "common/range_set.h"
#include "common/records.h"

namespace cache {

// The bytes of one file that are on the local disk, and which of them may be evicted. Knows nothing
// of the server. Thread-safe; a read never waits for another thread's write.
class Content final : public SpaceUser {
 public:
  // Keeps a range from being evicted.
  class Pin {
   public:
    Pin(Content& content, Range range);
    Pin(const Pin&) = delete;
    Pin& operator=(const Pin&) = delete;
    ~Pin();

   private:
    Content& content_;
    const Range range_;
  };

  // Nothing is present yet.
  Content(Folder& folder, Space& space, long long size, bool writable);
  ~Content();

  long long size() const;
  long long stored_bytes() const;
  long long missing_bytes() const;
  bool is_open() const;
  bool is_writable() const;
  bool is_detached() const;

  Range FirstMissing(Range within) const;

  // From the first missing byte of `within` to the last that is worth the same request: short
  // stretches of present bytes are cheaper fetched again than asked around.
  Range WorthFetching(Range within) const;

  // Copies a pinned range, cut to the size. RETRY when bytes are missing or the size has changed.
  AERROR Read(Range range, char* buffer, long long* done);

  // Stores the server's bytes (null: zeros) where nothing is present; READ_CANCELED, and nothing
  // stored, once `download` is closed.
  AERROR Fill(Range range, const char* data, const _FS_HANDLE& download);

  // These are described with ICacheObj and ICache_V2.
  AERROR Write(Range range, const char* data);
  AERROR Truncate(long long size);
  AERROR MakeWritable(long long size);
  AERROR MakeReadOnly(long long size);
  std::string CompleteFilePath();  // Empty when there is none.
  Descriptor HoldFile() { return file_.Hold(); }

  // For read-only content: the server's file has at least this size, or is another one altogether.
  void FollowServerSize(long long size);
  AERROR StartOver(long long size);

  void SetDetached(bool detached);
  void Close();
  bool Reopen();  // False once it is removed.
  void Remove();

  std::vector<Chunk> EvictableChunks() override;
  long long Evict(long long chunk) override;

 private:
  enum class State { kOpen, kClosed, kRemoved };

  // Runs `change`, which gives 0 or an errno, again for as long as evicting helps a full disk.
  int WithRoomFor(long long bytes, const std::function<int()>& change);

  // With change_mutex_.
  int FillGaps(Range range, const char* data);
  int WriteOrLeaveAlone(Range range, const char* data);
  int CutTail();
  AERROR CheckWritable() const;

  // With both locks.
  AERROR Resize(long long size);
  void MarkLocal(Range range);
  void MarkStored(Range range);
  void Forget(Range range);

  // With mutex_.
  bool MayEvict() const;
  void Touch(Range range);

  Space& space_;
  SparseFile file_;  // What lies beyond size_ after a failed write goes before that grows.

  // Taken first, and held over every change of the file. The members below are changed with both
  // locks and may be read with either; only the last two need mutex_ alone.
  std::mutex change_mutex_;
  mutable std::mutex mutex_;

  State state_ = State::kOpen;
  bool writable_;
  bool changed_ = false;  // Since the server had all of it.
  bool detached_ = false;
  long long size_;
  unsigned long long cuts_ = 0;  // Lets a read notice that it overlapped a truncation.
  RangeSet present_;
  RangeSet local_;   // Present bytes that the server does not have.
  RangeSet stored_;  // Present bytes that take up space; the others are zeros in a hole.

  std::vector<Range> pins_;
  std::map<long long, Time> last_use_;  // Of every chunk with stored bytes.
};

}  // namespace cache
