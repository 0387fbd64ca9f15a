#pragma once

#include <set>
#include <string>
#include <vector>

#include "connectors/swift/request.h"

namespace SWIFT {

// The paths of a large object's segments, in order. Any other object has none.
using Segments = std::vector<std::string>;

// Finds and deletes the segments of static large objects.
//
// A move copies only the manifest, so one that breaks off leaves two files on one set of segments,
// and deleting either with its segments would ruin the other. A move therefore first stores a note
// beside the segments that names both files, and takes it away when only one is left. Segments are
// deleted only when no file in their note lists them any more.
//
// Keeps no state: every call may come from any thread.
class SegmentKeeper {
 public:
  explicit SegmentKeeper(Asker ask) : ask_(std::move(ask)) {}

  // FILE_NOT_FOUND when there is no such object, FILE_READ_FAILED when its manifest cannot be had.
  // `segments` is empty after any failure.
  AERROR Find(const std::string& path, Segments& segments) const;

  // Before the manifest at `source` is copied to `target`, which must not happen after a failure.
  AERROR Share(const Segments& segments, const std::string& source,
               const std::string& target) const;
  // After the source of that copy was deleted.
  void Unshare(const Segments& segments, const std::string& target) const;

  // After a manifest was deleted or replaced. In doubt the segments stay: that only costs space.
  void Release(const Segments& segments) const;

 private:
  using Users = std::set<std::string>;

  AERROR ReadNote(const Segments& segments, Users& users) const;
  bool MayBeUsed(const Segments& segments, const Users& users) const;
  void Discard(const std::string& path) const;

  const Asker ask_;
};

}  // namespace SWIFT
