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
bool SentContent::Matches(long long offset, std::string_view block, uint64_t sum,
                          bool* has_zeros) const {
  const long long sent = std::clamp(length_ - offset, 0LL, kBlock);
  if (sent == std::ssize(block) && sum == sums_[offset / kBlock]) return true;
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

bool SentContent::MayEndIn(long long offset, std::string_view text) const {
  const long long end_begins = length_ - (end_ ? std::ssize(*end_) : 0);
  if (offset < end_begins || offset + std::ssize(text) > length_) return true;
  const std::string_view ours = std::string_view(*end_).substr(offset - end_begins, text.size());
  return std::ranges::equal(text, ours, [](char a, char b) { return a == b || a == '\0'; });
}

// Receives the server's copy, from the beginning of a block on, and drops what it can't be.
class SentContent::Comparison final : public IFetchCallback {
 public:
  struct Candidate {
    bool IsPartOf(long long size) const { return size < content->size_; }
    const SentContent* content;
    bool has_zeros = false;  // In the place of what has not arrived.
  };

  Comparison(std::vector<Candidate> candidates, long long size)
      : candidates_(std::move(candidates)), size_(size) {}

  void Begin(long long offset) { offset_ = offset; }
  // Only the end of the copy comes.
  void BeginAtEnd() { offset_ = size_ - kReadBackEnd, is_end_ = true; }
  long long offset() const { return offset_; }
  const std::vector<Candidate>& candidates() const { return candidates_; }

  AERROR FetchWrite(long long offset, const char* data, long length, long* written) override {
    if (offset != offset_ + std::ssize(block_)) return AERROR::FILE_READ_FAILED;
    if (written) *written = length;
    for (std::string_view left(data, length); !left.empty();) {
      const std::string_view piece = left.substr(0, kBlock - block_.size());
      block_ += piece;
      left.remove_prefix(piece.size());
      if (std::ssize(block_) == kBlock || offset_ + std::ssize(block_) == size_) CheckBlock();
    }
    return candidates_.empty() ? AERROR::CANCEL : AERROR::SUCCESS;
  }

 private:
  void CheckBlock() {
    const uint64_t sum = AddTo(0, block_);
    std::erase_if(candidates_, [&](Candidate& candidate) {
      const SentContent& content = *candidate.content;
      return is_end_ ? !content.MayEndIn(offset_, block_)
                     : !content.Matches(offset_, block_, sum, &candidate.has_zeros);
    });
    offset_ += std::ssize(block_);
    block_.clear();
  }

  std::vector<Candidate> candidates_;
  const long long size_;
  long long offset_ = 0;
  bool is_end_ = false;
  std::string block_;
};

Whose SentContent::CompareAny(const std::vector<SentContent>& contents, IProtocol_V2& protocol,
                              const std::string& id, long long size,
                              const std::shared_ptr<_FS_HANDLE>& handle, unsigned long long* whole,
                              ReadBack extent) {
  constexpr long long kSmall = 4 * kBlock;
  using Candidate = Comparison::Candidate;
  *whole = 0;
  std::vector<Candidate> candidates;
  for (const SentContent& content : contents) {
    if (size == content.size_ || size <= content.length_) candidates.push_back({&content});
  }
  Comparison comparison(std::move(candidates), size);
  const auto& left = comparison.candidates();
  if (left.empty()) return Whose::kOthers;

  const auto read = [&](long long begin, long long end) {
    const AERROR result = CallProtocol(protocol, nullptr, [&](char** msg) {
      return protocol.Read(id.c_str(), begin, end - begin, handle, &comparison, msg);
    });
    if (left.empty()) return Whose::kOthers;
    const bool complete = result == AERROR::SUCCESS && comparison.offset() == end;
    return complete ? Whose::kOurs : Whose::kUnknown;
  };
  const auto compare = [&](long long begin, long long end) {
    comparison.Begin(begin);
    return read(begin, end);
  };
  const bool sends_ranges = !ServerTraits::Of(protocol).reads_whole_files;
  if (extent == ReadBack::kEnd && size > kReadBackEnd) {
    if (!sends_ranges) return Whose::kUndecided;
    comparison.BeginAtEnd();
    const Whose whose = read(size - kReadBackEnd, size);
    return whose == Whose::kOurs ? Whose::kUndecided : whose;
  }
  const auto is_part = [size](const Candidate& candidate) { return candidate.IsPartOf(size); };
  const bool by_its_ends = size > kSmall && sends_ranges && std::ranges::all_of(left, is_part);
  Whose whose = Whose::kOurs;
  if (by_its_ends) {
    whose = compare(0, kBlock);
    if (whose == Whose::kOurs) whose = compare((size - 1) / kBlock * kBlock - kBlock, size);
  }
  // Zeros at the ends could be anybody's.
  const bool is_decided = by_its_ends && !left.empty() && !left.back().has_zeros;
  if (size > 0 && whose == Whose::kOurs && !is_decided) whose = compare(0, size);
  if (whose == Whose::kOurs && !is_part(left.back()) && !left.back().has_zeros)
    *whole = left.back().content->version();
  return whose;
}

Whose SentContent::Compare(IProtocol_V2& protocol, const std::string& id, long long size,
                           const std::shared_ptr<_FS_HANDLE>& handle, bool* is_whole,
                           ReadBack extent) const {
  SentContent alone = *this;
  alone.version_ = 1;
  unsigned long long whole = 0;
  const Whose whose = CompareAny({alone}, protocol, id, size, handle, &whole, extent);
  *is_whole = whole != 0;
  return whose;
}
