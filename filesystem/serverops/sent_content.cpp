#include "filesystem/serverops/sent_content.h"

#include <isa-l/crc64.h>

#include <algorithm>
#include <atomic>
#include <utility>

#include "common/protocol_call.h"
#include "filesystem/base/server_traits.h"

namespace {

// More than lies between a connector and a server's disk.
constexpr long long kEnd = 8 << 20;
// Of all files together. Without it a part that the server has may pass for somebody else's.
constexpr long long kAllEnds = 256 << 20;

std::atomic<long long> g_ends_held = 0;

std::shared_ptr<const std::string> Hold(std::string text) {
  const long long size = std::ssize(text);
  std::shared_ptr<const std::string> held(new std::string(std::move(text)),
                                          [size](const std::string* released) {
                                            g_ends_held -= size;
                                            delete released;
                                          });
  return (g_ends_held += size) <= kAllEnds ? held : nullptr;
}

uint64_t AddTo(uint64_t sum, std::string_view data) {
  return crc64_ecma_refl(sum, reinterpret_cast<const unsigned char*>(data.data()), data.size());
}

}  // namespace

void SentContent::Note(long long offset, std::string_view data) {
  if (offset > length_) return;  // What follows a gap is not known.
  data.remove_prefix(std::min<long long>(data.size(), length_ - offset));
  while (!data.empty()) {
    const long long begun = length_ % kBlock;
    if (begun == 0) sums_.push_back(0);
    const std::string_view piece = data.substr(0, kBlock - begun);
    sums_.back() = AddTo(sums_.back(), piece);
    length_ += std::ssize(piece);
    data.remove_prefix(piece.size());
  }
}

void SentContent::KeepEnd(ICacheIO& source) {
  if (end_) return;
  std::string text(std::min(length_, kEnd), '\0');
  _READDATA read = {.buffer = text.data(),
                    .offset = length_ - std::ssize(text),
                    .length = std::ssize(text),
                    .file_size = size_};
  const bool complete = source.Read(&read) == AERROR::SUCCESS && read.done == read.length;
  if (complete) end_ = Hold(std::move(text));
}

// A full disk may refuse one piece and take the next, so what hasn't arrived can lie anywhere.
bool SentContent::Matches(long long offset, std::string_view block, bool* has_zeros) const {
  const long long sent = std::clamp(length_ - offset, 0LL, kBlock);
  if (sent == std::ssize(block) && AddTo(0, block) == sums_[offset / kBlock]) return true;
  std::string_view ours;
  const long long end_begins = length_ - (end_ ? std::ssize(*end_) : 0);
  if (end_ && offset >= end_begins && offset < length_)
    ours = std::string_view(*end_).substr(offset - end_begins, kBlock);
  for (size_t at = 0; at < block.size(); ++at) {
    if (at < ours.size() && block[at] == ours[at]) continue;
    if (block[at] != '\0') return false;
    *has_zeros = true;
  }
  return true;
}

// Receives the server's copy, from the beginning of a block on.
class SentContent::Comparison final : public IFetchCallback {
 public:
  Comparison(const SentContent& sent, long long size) : sent_(sent), size_(size) {}

  void Begin(long long offset) { offset_ = offset; }
  long long offset() const { return offset_; }
  bool differs() const { return differs_; }
  bool has_zeros() const { return zeros_; }  // In the place of what has not arrived.

  AERROR FetchWrite(long long offset, const char* data, long length, long* written) override {
    if (offset != offset_ + std::ssize(block_)) return AERROR::FILE_READ_FAILED;
    if (written) *written = length;
    for (std::string_view left(data, length); !left.empty();) {
      const std::string_view piece = left.substr(0, kBlock - block_.size());
      block_ += piece;
      left.remove_prefix(piece.size());
      if (std::ssize(block_) == kBlock || offset_ + std::ssize(block_) == size_) CheckBlock();
    }
    return differs_ ? AERROR::CANCEL : AERROR::SUCCESS;
  }

 private:
  void CheckBlock() {
    differs_ |= !sent_.Matches(offset_, block_, &zeros_);
    offset_ += std::ssize(block_);
    block_.clear();
  }

  const SentContent& sent_;
  const long long size_;
  long long offset_ = 0;
  std::string block_;
  bool zeros_ = false;
  bool differs_ = false;
};

Whose SentContent::Compare(IProtocol_V2& protocol, const std::string& id, long long size,
                           const std::shared_ptr<_FS_HANDLE>& handle, bool* is_whole) const {
  constexpr long long kSmall = 4 * kBlock;
  if (size != size_ && size > length_) return Whose::kOthers;
  Comparison comparison(*this, size);
  const auto compare = [&](long long begin, long long end) {
    comparison.Begin(begin);
    const AERROR result = CallProtocol(protocol, nullptr, [&](char** msg) {
      return protocol.Read(id.c_str(), begin, end - begin, handle, &comparison, msg);
    });
    if (comparison.differs()) return Whose::kOthers;
    const bool complete = result == AERROR::SUCCESS && comparison.offset() == end;
    return complete ? Whose::kOurs : Whose::kUnknown;
  };
  const bool sends_ranges = !ServerTraits::Of(protocol).reads_whole_files;
  Whose whose = Whose::kOurs;
  const bool by_its_ends = size > kSmall && size < size_ && sends_ranges;
  if (by_its_ends) {
    whose = compare(0, kBlock);
    if (whose == Whose::kOurs) whose = compare((size - 1) / kBlock * kBlock - kBlock, size);
  }
  // Zeros at the ends could be anybody's.
  if (size > 0 && whose == Whose::kOurs && (!by_its_ends || comparison.has_zeros()))
    whose = compare(0, size);
  *is_whole = whose == Whose::kOurs && size == size_ && !comparison.has_zeros();
  return whose;
}
