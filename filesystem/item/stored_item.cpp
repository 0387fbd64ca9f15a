// The block holds the texts in the order of kTexts, then the parents. Each begins with a number,
// seven bits to a byte: twice its length, before its bytes; or that plus one, before the place in
// the block where these bytes have come before, as those of a name do in its id.
#include "filesystem/item/stored_item.h"

#include <algorithm>

using Item = KnownVersion;
constexpr std::string Item::*const StoredItem::kTexts[] = {
    &Item::id,           &Item::name,         &Item::parent,       &Item::ctx,
    &Item::ctime,        &Item::atime,        &Item::mtime,        &Item::server_ctime,
    &Item::server_atime, &Item::server_mtime, &Item::listed_mtime, &Item::expected_mtime_};

namespace {

constexpr int kBitsPerByte = 7;
constexpr size_t kMore = 1 << kBitsPerByte;

class TextWriter {
 public:
  void Add(std::string_view text) {
    const size_t earlier = text.empty() ? block_.npos : block_.find(text);
    AddNumber(2 * text.size() + (earlier != block_.npos));
    if (earlier != block_.npos) {
      AddNumber(earlier);
    } else {
      block_ += text;
    }
  }

  std::unique_ptr<char[]> Finish() const {
    auto copy = std::make_unique<char[]>(block_.size());
    std::ranges::copy(block_, copy.get());
    return copy;
  }

 private:
  void AddNumber(size_t number) {
    for (; number >= kMore; number /= kMore) block_ += static_cast<char>(kMore + number % kMore);
    block_ += static_cast<char>(number);
  }

  std::string block_;
};

class TextReader {
 public:
  explicit TextReader(const char* block) : block_(block) {}

  std::string_view Next() {
    const size_t number = NextNumber(), size = number / 2;
    if (number % 2 == 1) return {block_ + NextNumber(), size};
    offset_ += size;
    return {block_ + offset_ - size, size};
  }

 private:
  size_t NextNumber() {
    size_t number = 0;
    for (int shift = 0;; shift += kBitsPerByte) {
      const size_t byte = static_cast<unsigned char>(block_[offset_++]);
      number += (byte % kMore) << shift;
      if (byte < kMore) return number;
    }
  }

  const char* const block_;
  size_t offset_ = 0;
};

}  // namespace

KnownVersion& StoredItem::Unfold() {
  if (!unfolded_) {
    unfolded_ = std::make_unique<Item>(Unpack());
    texts_.reset();
  }
  return *unfolded_;
}

void StoredItem::Fold() {
  if (!unfolded_) return;
  const Item& item = *unfolded_;
  TextWriter writer;
  for (const auto text : kTexts) writer.Add(item.*text);
  for (const std::string& parent : item.parents) writer.Add(parent);
  texts_ = writer.Finish();
  size_ = item.size;
  server_size_ = item.server_size;
  attr_ = item.attr;
  time_ = item.time_;
  parents_ = item.parents.size();
  unfolded_.reset();
}

KnownVersion StoredItem::Unpack() const {
  Item item(server_);
  TextReader reader(texts_.get());
  for (const auto text : kTexts) item.*text = reader.Next();
  while (item.parents.size() < parents_) item.parents.emplace_back(reader.Next());
  item.size = size_;
  item.server_size = server_size_;
  item.attr = attr_;
  item.time_ = time_;
  return item;
}

std::string_view StoredItem::FoldedText(size_t index) const {
  TextReader reader(texts_.get());
  for (; index > 0; --index) reader.Next();
  return reader.Next();
}
