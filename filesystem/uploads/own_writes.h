// Small things that a node remembers of its own uploads and renames. Thread-safe.
#pragma once

#include <atomic>
#include <mutex>
#include <string>
#include <vector>

#include "filesystem/uploads/server_copy.h"
#include "platform/clock.h"

class OwnWrites {
 public:
  // ---- What the server may have of the file ----

  // Somebody else may have saved it unseen: an upload has failed or waited for long, a colleague
  // had locked the file, or the server didn't answer an open. Who is about to replace, move or
  // delete the server's copy asks first whose it is. Without a doubt nothing is asked.
  void NoteDoubt() { in_doubt_ = true; }
  bool in_doubt() const { return in_doubt_; }
  // An upload of the present content has sent this of it.
  void NoteSent(SentContent sent);
  // Before that content is changed. `present` still reads it.
  bool IsSentContentPresent() const { return sent_is_present_; }
  void KeepSentContent(ICacheIO& present);
  std::vector<SentContent> GetSentContents(ICacheIO& present) const;  // The newest last.
  // Beside the record's: one that listings may still tell of, or what an upload of ours has left.
  void NoteFormerVersion(FileVersion version);
  std::vector<FileVersion> former_versions() const;
  // The file takes the place of another, whose copy the server has.
  void TakeOver(ServerCopy replaced);

  // The server has what is here.
  void Settle();

  // The file was made here, or renamed, under a name that was free: what the server has there
  // before the first upload to it is somebody else's.
  void NoteNewName(bool is_new = true) { has_new_name_ = is_new; }
  bool has_new_name() const { return has_new_name_; }

  // The name that the node had before its last rename; it is remembered for three minutes.
  void SetRenamedAwayFromLeaf(const std::string& name);
  std::string TakeRenamedAwayFromLeaf();

 private:
  std::atomic<bool> has_new_name_ = false;
  std::atomic<bool> in_doubt_ = false;

  std::atomic<bool> sent_is_present_ = false;  // The last of `sent_`.

  mutable std::mutex lock_;  // Guards what follows. The cached content may be read under it.
  std::vector<SentContent> sent_;
  std::vector<FileVersion> former_versions_;
  std::string renamed_away_leaf_;
  platform::TimePoint renamed_away_at_;
};
