#pragma once

#include <string>
#include <string_view>

#include "platform/unique_fd.h"

namespace LOCALDISK {

// Where an upload writes. Normally that is a draft beside the file, which takes the file's place on
// Commit, so that a broken upload leaves the old content whole. A file that a draft can't stand in
// for (it has several names, another owner, or a folder that takes no new file) is written in
// place and never deleted. Functions give 0 or an errno.
class UploadTarget {
 public:
  UploadTarget() = default;
  ~UploadTarget();  // Removes a draft that was not committed.

  // A link stays a link: the file that it points to is written, unless another user has made a link
  // on the way there. With `must_be_new`, this and Commit give EEXIST rather than replace anything.
  [[nodiscard]] int Open(const std::string& path, bool must_be_new);
  int fd() const { return file_.get(); }
  // Makes the first `size` bytes the file's content, safe on the disk.
  [[nodiscard]] int Commit(long long size);

  // Listings leave drafts out.
  static bool IsDraftName(std::string_view name);
  // Removes the drafts that killed processes left in the folder. True when there were any.
  static bool RemoveAbandonedDrafts(const std::string& folder);

 private:
  // Also where the last link points to a file that does not exist yet.
  int FollowLinks();
  int OpenDraft(mode_t mode);
  void DropDraft();

  std::string path_;
  platform::UniqueFd folder_;  // Keeps `path_` valid where a link has led.
  bool must_be_new_ = false;
  std::string draft_;  // Empty when writing in place.
  platform::UniqueFd file_;
};

}  // namespace LOCALDISK
