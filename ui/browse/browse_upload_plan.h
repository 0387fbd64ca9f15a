// What an upload would do to a drive, worked out from fresh listings before anything is sent.
#pragma once

#include <vector>

#include "ui/browse/browse_local_fs.h"
#include "ui/browse/browse_session.h"
#include "ui/browse/conflict_name_resolver.h"

namespace ui {

class ProtocolFileRepository;

enum class BrowseConflictChoice { skip, overwrite, keepBoth };

struct BrowseUploadCandidate {
  QString localPath;
  QString parentPath;
  QString name;
  qint64 size = 0;
  // The name is taken: on the drive, or by an earlier item of this batch.
  bool conflict = false;
  bool conflictWithFolder = false;
  // Of the file on the drive that overwriting would replace; its spelling may differ. Else empty.
  QString existingName;
  std::string existing;  // Its record, which tells its version.
};

// A chosen folder whose place a file has.
struct BrowseBlockedFolder {
  QString path;
  std::vector<BrowseUploadCandidate> candidates;
};

struct BrowseUploadPlan {
  std::vector<BrowseUploadCandidate> conflicts() const;
  bool hasConflicts() const { return !blocked.empty() || !conflicts().empty(); }
  bool isEmpty() const { return files.empty(); }

  DriveAccess drive;
  QString driveLabel;
  QString currentPath;
  std::vector<BrowseLocalFile> files;

  // Each of `files` is in one of these three.
  std::vector<BrowseUploadCandidate> candidates;
  std::vector<BrowseBlockedFolder> blocked;       // By path.
  std::vector<BrowseUploadCandidate> unusable;    // Their names are not UTF-8.
  std::vector<BrowseUploadCandidate> unreadable;  // Local folders.

  // By folder: the names on the drive, and those that this batch takes.
  QHash<QString, ConflictNameResolver> existingNames;
  QStringList foldersToCreate;  // Parents first.
};

// Fills in the plan whose first four fields are given. With `renameBlocked`, a folder whose place a
// file has is planned under a free name. Throws as the repository's listWhole does.
Task<BrowseUploadPlan> makeUploadPlan(ProtocolFileRepository* repository, BrowseUploadPlan request,
                                      bool renameBlocked);

}  // namespace ui
