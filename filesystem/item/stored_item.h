#pragma once

#include <functional>
#include <memory>
#include <string_view>

#include "filesystem/item/known_version.h"

// A node's record. Most are never looked at again once they are listed, so it can be folded: all
// its texts then lie in one block, each only once, in a quarter of the room. Not thread-safe.
class StoredItem {
 public:
  explicit StoredItem(ServerTraits server) : server_(server) {}
  const ServerTraits& server() const { return server_; }

  // The record itself, which stays in place until Fold.
  KnownVersion& Unfold();
  void Fold();

  // These leave it folded.
  template <class Reader>
  auto Read(Reader&& read) const {
    return unfolded_ ? std::invoke(read, *unfolded_) : std::invoke(read, Unpack());
  }
  std::string_view id() const { return unfolded_ ? unfolded_->id : FoldedText(0); }
  std::string_view name() const { return unfolded_ ? unfolded_->name : FoldedText(1); }
  long long size() const { return unfolded_ ? unfolded_->size : size_; }
  unsigned attr() const { return unfolded_ ? unfolded_->attr : attr_; }

 private:
  static std::string KnownVersion::*const kTexts[];

  KnownVersion Unpack() const;
  std::string_view FoldedText(size_t index) const;

  const ServerTraits server_;
  KnownVersion::TimeNotes time_;
  std::unique_ptr<KnownVersion> unfolded_ = std::make_unique<KnownVersion>(server_);
  std::unique_ptr<char[]> texts_;
  long long size_ = 0;
  long long server_size_ = 0;
  unsigned attr_ = 0;
  unsigned parents_ = 0;  // How many.
};
