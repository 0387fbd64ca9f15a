#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "common/protocol.h"
#include "filesystem/serverops/whose.h"

// What an upload has taken of one version of a file. By it the server's copy is known as ours when
// that version is no longer here. Cheap to copy; used by one thread at a time.
class SentContent {
 public:
  // `size` is that of the whole file; no two contents share a version.
  explicit SentContent(long long size, unsigned long long version = 0)
      : size_(size), version_(version) {}

  // In order; what was read before may come again.
  void Note(long long offset, std::string_view data);
  // After a failure, while `source` still has that version: keeps the end of what was sent as it
  // is, since a cut upload may end anywhere in it.
  void KeepEnd(ICacheIO& source);
  // It takes up to 8 MiB, the rest next to nothing.
  bool HasEnd() const { return end_ && !end_->empty(); }
  void DropEnd() { end_.reset(); }

  long long size() const { return size_; }
  long long length() const { return length_; }
  unsigned long long version() const { return version_; }

  // Whether a copy of that size on the server is what an upload of one of these leaves: each byte
  // is what was sent there, or a zero. That is all of it or a part; only where the file gets its
  // full length first it is longer than what was sent. The copy is read once for all of them; of a
  // large part only both ends. `whole` is the version of which it is all, or 0. Of several the
  // last one counts.
  static Whose CompareAny(const std::vector<SentContent>& contents, IProtocol_V2& protocol,
                          const std::string& id, long long size,
                          const std::shared_ptr<_FS_HANDLE>& handle, unsigned long long* whole,
                          ReadBack extent = ReadBack::kAll);
  // The same for this one alone.
  Whose Compare(IProtocol_V2& protocol, const std::string& id, long long size,
                const std::shared_ptr<_FS_HANDLE>& handle, bool* is_whole,
                ReadBack extent = ReadBack::kAll) const;

 private:
  class Comparison;
  static constexpr long long kBlock = 1 << 20;

  // `sum` is that of the block. `has_zeros` is set when there are any in the place of what has not
  // arrived.
  bool Matches(long long offset, std::string_view block, uint64_t sum, bool* has_zeros) const;
  // Of a copy's end, which may begin anywhere. True also when that isn't known any more.
  bool MayEndIn(long long offset, std::string_view text) const;

  long long size_;
  unsigned long long version_;
  long long length_ = 0;
  std::vector<uint64_t> sums_;  // Of each block; the last one's is of what was sent of it.
  std::shared_ptr<const std::string> end_;
};
