#include "ui/browse/browse_upload_plan.h"

#include <map>

#include "ui/browse/browse_errors.h"
#include "ui/browse/flow.h"
#include "ui/browse/protocol_file_repository.h"

namespace ui {
namespace {

// One remote folder as it will be.
struct Folder {
  struct Item {
    QString name;
    bool isDir = false;
    FileEntryRef onDrive;
  };

  void add(const Item& item) {
    names.add(item.name);
    byName.insert(item.name, item);
    const QString key = remoteNameKey(item.name);
    if (!byKey.contains(key)) byKey.insert(key, item);
  }

  std::optional<Item> find(const QString& name) const {
    if (byName.contains(name)) return byName[name];
    const auto alike = byKey.find(remoteNameKey(name));
    return alike == byKey.end() ? std::nullopt : std::optional(*alike);
  }

  ConflictNameResolver names;
  QHash<QString, Item> byName, byKey;
};

// Where a local folder's files go.
struct Place {
  QString path;
  QString blockedAt;  // Empty unless a file is in the way.
};

class Planner {
 public:
  Planner(ProtocolFileRepository& repository, BrowseUploadPlan& plan, bool rename_blocked)
      : repository_(repository), plan_(plan), rename_blocked_(rename_blocked) {}

  Task<> run() {
    for (const BrowseLocalFile& file : plan_.files) {
      names_in_[file.remoteDir].insert(file.name);
      for (QString dir = file.remoteDir; !dir.isEmpty(); dir = browseParentOf(dir))
        names_in_[browseParentOf(dir)].insert(browseBasename(dir));
    }
    co_await read(plan_.currentPath, QString());
    places_[""].path = plan_.currentPath;
    // The folders first, so that a file of this batch can't take the place of one.
    for (const BrowseLocalFile& file : plan_.files) {
      if (file.trouble == LocalFileTrouble::none && !places_.contains(file.remoteDir))
        co_await settle(file.remoteDir);
    }
    std::map<QString, BrowseBlockedFolder> blocked;
    for (const BrowseLocalFile& file : plan_.files) {
      const Place place = places_.value(file.remoteDir);
      BrowseUploadCandidate candidate{file.localPath, place.path, file.name, file.sizeBytes};
      if (file.trouble != LocalFileTrouble::none) {
        const bool unreadable = file.trouble == LocalFileTrouble::unreadable;
        candidate.parentPath = joinBrowsePath(plan_.currentPath, file.remoteDir);
        (unreadable ? plan_.unreadable : plan_.unusable).push_back(candidate);
      } else if (!place.blockedAt.isEmpty()) {
        blocked[place.blockedAt].path = place.blockedAt;
        blocked[place.blockedAt].candidates.push_back(candidate);
      } else {
        judge(candidate);
        plan_.candidates.push_back(candidate);
      }
    }
    co_await tellVersions();
    for (auto& [path, folder] : blocked) plan_.blocked.push_back(std::move(folder));
    for (const auto& [path, folder] : folders_) plan_.existingNames.insert(path, folder.names);
  }

 private:
  // The folder on the drive into which those of `local_dir` go.
  Task<> read(QString path, QString local_dir) {
    const QStringList names = names_in_[local_dir].values();
    const FolderListing listing = co_await repository_.listFor(plan_.drive, path, names);
    Folder& folder = folders_[path];
    for (const FileEntryRef& entry : listing.entries)
      folder.add({entry->name, entry->isDir, entry});
  }

  Task<> settle(QString local_dir) {
    const QString above = browseParentOf(local_dir);
    if (!places_.contains(above)) co_await settle(above);
    const Place parent = places_[above];
    QString name = browseBasename(local_dir);
    Place place{joinBrowsePath(parent.path, name), parent.blockedAt};
    if (parent.blockedAt.isEmpty()) {
      Folder& folder = folders_[parent.path];
      const std::optional<Folder::Item> there = folder.find(name);
      if (there && there->isDir) {
        place.path = joinBrowsePath(parent.path, there->name);
        if (!folders_.contains(place.path)) co_await read(place.path, local_dir);
      } else if (there && !rename_blocked_) {
        place.blockedAt = place.path;
      } else {
        name = folder.names.resolve(name);
        folder.add({.name = name, .isDir = true});
        place.path = joinBrowsePath(parent.path, name);
        folders_.try_emplace(place.path);
        plan_.foldersToCreate.append(place.path);
      }
    }
    places_[local_dir] = place;
  }

  void judge(BrowseUploadCandidate& candidate) {
    Folder& folder = folders_[candidate.parentPath];
    const std::optional<Folder::Item> there = folder.find(candidate.name);
    if (!there) return folder.add({.name = candidate.name});
    candidate.conflict = true;
    candidate.conflictWithFolder = there->isDir;
    if (there->onDrive && !there->isDir) candidate.existingName = there->name;
  }

  // Some at a time: each may take several round trips.
  Task<> tellVersions() {
    constexpr size_t kAtOnce = 4;
    std::vector<BrowseUploadCandidate*> conflicts;
    for (BrowseUploadCandidate& candidate : plan_.candidates) {
      if (!candidate.existingName.isEmpty()) conflicts.push_back(&candidate);
    }
    for (size_t first = 0; first < conflicts.size(); first += kAtOnce) {
      std::vector<Task<>> asked;
      for (size_t i = first; i < std::min(first + kAtOnce, conflicts.size()); ++i)
        asked.push_back(tellVersion(conflicts[i]));
      std::exception_ptr error;  // All have to end before this object does.
      for (Task<>& answer : asked) {
        const std::exception_ptr failure = co_await errorOf(std::move(answer));
        if (failure) error = failure;
      }
      if (error) std::rethrow_exception(error);
    }
  }

  Task<> tellVersion(BrowseUploadCandidate* candidate) {
    const FileEntryRef there =
        folders_[candidate->parentPath].byName[candidate->existingName].onDrive;
    try {
      candidate->existing = co_await repository_.exactJsonFor(plan_.drive, *there);
    } catch (const FileOpException& error) {  // It has just gone.
      if (error.kind != FileOpErrorKind::notFound) throw;
      candidate->conflict = false;
      candidate->existingName.clear();
    }
  }

  ProtocolFileRepository& repository_;
  BrowseUploadPlan& plan_;
  const bool rename_blocked_;
  std::map<QString, Folder> folders_;          // By remote path.
  QHash<QString, Place> places_;               // By BrowseLocalFile::remoteDir.
  std::map<QString, QSet<QString>> names_in_;  // By the same.
};

}  // namespace

std::vector<BrowseUploadCandidate> BrowseUploadPlan::conflicts() const {
  std::vector<BrowseUploadCandidate> found;
  std::ranges::copy_if(candidates, std::back_inserter(found), &BrowseUploadCandidate::conflict);
  return found;
}

Task<BrowseUploadPlan> makeUploadPlan(ProtocolFileRepository* repository, BrowseUploadPlan request,
                                      bool renameBlocked) {
  BrowseUploadPlan plan{request.drive, request.driveLabel, request.currentPath,
                        std::move(request.files)};
  if (plan.isEmpty()) co_return plan;
  plan.drive = co_await repository->hold(plan.drive);
  Planner planner(*repository, plan, renameBlocked);
  co_await planner.run();
  co_return plan;
}

}  // namespace ui
