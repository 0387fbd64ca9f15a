// Small things that a node remembers of its own uploads and renames. Thread-safe.
#pragma once

#include <atomic>
#include <ctime>
#include <mutex>
#include <string>

#include "platform/clock.h"

class OwnWrites {
 public:
  void NoteOwnUpload(long long size);
  // Whether a reported size is that of our last upload.
  bool HasSent(long long size) const { return size == own_upload_size_; }
  // By the watch after a failed in-place upload; so the server is known to write in place.
  void ArmOwnWriteSettling();
  // Whether a reported size is the late echo of our upload. Takes no lock.
  bool IsSettling(long long size) const;

  // While an upload is overdue, or programs have been given a version that the server didn't
  // confirm: what it has got after that time is somebody else's. 0: neither is so.
  void NoteUnsent(time_t since) { unsent_since_ = since; }
  time_t unsent_since() const { return unsent_since_; }
  // A failed upload has sent some of the file; the server may go on storing it until that time.
  void NoteLeftovers(time_t until) { leftovers_until_ = until; }
  // A program has changed the file: leftovers can't be told from others' saves by their content.
  void NoteChange() { older_leftovers_until_ = leftovers_until(); }
  // What this file replaces had leftovers, or may still get some.
  void InheritLeftovers(const OwnWrites& replaced);
  time_t leftovers_until() const { return leftovers_until_; }
  time_t older_leftovers_until() const { return older_leftovers_until_; }  // From before a change.
  // The server has what is here.
  void Settle();

  // The file was made here, or renamed, under a name that the drive had not just given up: what the
  // server has there before the first upload to it is somebody else's.
  void NoteNewName(bool is_new = true) { has_new_name_ = is_new; }
  bool has_new_name() const { return has_new_name_; }

  // The name that the node had before its last rename; it is remembered for three minutes.
  void SetRenamedAwayFromLeaf(const std::string& name);
  std::string TakeRenamedAwayFromLeaf();

 private:
  std::atomic<long long> own_upload_size_ = -1;
  std::atomic<platform::TimePoint> own_upload_time_{};
  std::atomic<platform::TimePoint> settle_until_{};

  std::atomic<time_t> unsent_since_ = 0;
  std::atomic<time_t> leftovers_until_ = 0;
  std::atomic<time_t> older_leftovers_until_ = 0;
  std::atomic<bool> has_new_name_ = false;

  std::mutex lock_;  // A leaf; guards what follows.
  std::string renamed_away_leaf_;
  platform::TimePoint renamed_away_at_;
};
