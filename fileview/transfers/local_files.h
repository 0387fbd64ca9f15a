// Where downloads go on the local disk. Paths are bytes, since a remote name may be any.
#pragma once

#include <memory>
#include <optional>
#include <string>

// Creates an empty file in `folder` for a remote item, and returns its path. The name is cleaned,
// and numbered while it is taken: "report(1).pdf".
std::optional<std::string> GetDownloadPath(const std::string& folder, const std::string& name);

// A temporary folder with the copy of one file that is opened in its application. The copy may hold
// the user's only edits, so only one that is as it was downloaded, and not open, is ever removed.
// One thread at a time.
class OpenedCopy {
 public:
  // Null when the folder or the empty file can't be made.
  static std::shared_ptr<OpenedCopy> Make(const std::string& name);
  // Removes what earlier windows and runs have left, except the copies that must stay.
  static void DeleteTempFiles();

  ~OpenedCopy();  // What is still there is then left to DeleteTempFiles.

  const std::string& path() const { return path_; }

  // Notes, on disk, what the finished download looks like. Only then may it be opened.
  [[nodiscard]] bool NoteDownloaded() const;
  bool Remove() const;  // False when it must stay for now, or can't be removed.

 private:
  explicit OpenedCopy(std::string folder) : folder_(std::move(folder)) {}

  const std::string folder_;
  std::string path_;
};
