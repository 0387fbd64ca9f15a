// Which uploads are under way on a storage that writes in place, kept on the local disk from before
// the first byte until the last step. After a crash or a broken line this tells which files on the
// server are ours to put right.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "browse/hidden_names.h"
#include "common/records.h"
#include "platform/unique_fd.h"

namespace tsbr {

// One upload's files on the server, all in one folder.
struct UploadNote {
  std::string source;  // The local file.
  std::string folder;  // Its id.
  std::string name;
  std::string draft;   // Under which the bytes go up.
  long long size = 0;  // Of the draft when it is whole.
  bool whole = false;
  // The file that is to be replaced, and the name under which it waits until its successor is in
  // its place. That is empty until it may have moved.
  std::optional<_FS_FILE_V2> old;
  std::string aside;
};

// A note in use. It is locked, so that nobody else acts on it, in whichever process.
class HeldNote {
 public:
  // Without a `notes` folder, or when the disk won't take it, nothing is written.
  HeldNote(const std::string& notes, UploadNote note);
  HeldNote(HeldNote&&) = default;

  const UploadNote& operator*() const { return note_; }
  const UploadNote* operator->() const { return &note_; }
  void Change(UploadNote note);
  void Drop();  // All is done.

 private:
  friend std::vector<HeldNote> TakeAbandonedNotes(const std::string& notes,
                                                  const std::optional<std::string>& folder);
  HeldNote() = default;
  void Write();

  UploadNote note_;
  std::unique_ptr<HiddenNames> hidden_;
  std::string path_;
  platform::UniqueFd file_;
  size_t length_ = 0;
};

// Those that nobody works on: of one folder on the server, or of all.
std::vector<HeldNote> TakeAbandonedNotes(const std::string& notes,
                                         const std::optional<std::string>& folder);

}  // namespace tsbr
