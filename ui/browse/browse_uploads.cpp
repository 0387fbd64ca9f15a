// What BrowseTransferController queues for an upload.
#include "browse/tsbrowse.h"
#include "ui/browse/browse_errors.h"
#include "ui/browse/browse_transfer_controller.h"
#include "ui/browse/flow.h"
#include "ui/browse/protocol_file_repository.h"
#include "ui/log/ts_log.h"

namespace ui {

Task<BrowseUploadPlan> BrowseTransferController::planUploads(QString driveGuid, QString driveLabel,
                                                             QString currentPath,
                                                             QStringList localFiles,
                                                             QStringList localFolders) {
  BrowseUploadPlan request{.driveLabel = driveLabel, .currentPath = currentPath};
  request.drive = co_await needs_.repository.hold(driveGuid);
  request.files = co_await needs_.local.walk(localFiles, localFolders);
  co_return co_await makeUploadPlan(&needs_.repository, std::move(request), false);
}

Task<BrowseFailures> BrowseTransferController::startUploads(BrowseUploadPlan plan,
                                                            BrowseConflictChoice choice) {
  using enum BrowseConflictChoice;
  const int generation = cancel_generation_;
  QHash<QString, QString> named;  // What the user has agreed to overwrite: versions by path.
  if (plan.hasConflicts()) {
    for (const BrowseUploadCandidate& file : plan.conflicts()) {
      if (!file.existingName.isEmpty())
        named.insert(joinBrowsePath(file.parentPath, file.existingName), file.existingVersion);
    }
    // The question may have been on the screen for a long time.
    plan = co_await makeUploadPlan(&needs_.repository, plan, choice == keepBoth);
  }
  BrowseFailures busy;
  for (const QString& path : std::as_const(plan.foldersToCreate)) {
    if (generation == cancel_generation_) co_await CreateFolder(plan.drive, path);
  }
  if (generation != cancel_generation_) co_return busy;

  // No listing shows yet what is still on its way.
  QSet<QString> under_way;
  for (const auto& [order, job] : rows_) {
    const BrowseTransfer& row = job->row;
    if (row.kind != BrowseTransferKind::upload || row.isTerminal()) continue;
    if (row.driveGuid != plan.drive.guid) continue;
    under_way.insert(remoteNameKey(row.remotePath));
    plan.existingNames[row.parentPath()].add(row.remoteName());
  }

  const std::exception_ptr taken = fileOpError(FileOpErrorKind::alreadyExists);
  const auto place = [&](const BrowseUploadCandidate& file, const QString& name, bool replaces,
                         const std::exception_ptr& error) {
    const auto job = std::make_shared<Row>();
    job->row = {.driveGuid = plan.drive.guid,
                .driveLabel = plan.driveLabel,
                .remotePath = joinBrowsePath(file.parentPath, name),
                .localPath = file.localPath,
                .name = name,
                .kind = BrowseTransferKind::upload,
                .total = file.size,
                .overwrite = replaces};
    job->drive = plan.drive;
    job->replaces = replaces;
    job->remoteId = file.existingId;
    job->replacedVersion = file.existingVersion;
    // Two spellings that are both on the drive are two files; otherwise they may be one.
    if (!replaces && under_way.contains(remoteNameKey(job->row.remotePath))) {
      return busy.push_back({name, job->row.remotePath, taken});
    }
    Place(job, error, busy);
    if (!error) return;
    TsLog::w("browse",
             "업로드 항목 실패 drive_guid=" + plan.drive.guid + " msg=" + job->row.errorMessage);
  };

  for (const BrowseUploadCandidate& file : plan.candidates) {
    if (!file.conflict) {
      place(file, file.name, false, nullptr);
    } else if (choice == keepBoth) {
      place(file, plan.existingNames[file.parentPath].claim(file.name), false, nullptr);
    } else if (choice == overwrite) {
      const bool agreed =
          !file.existingName.isEmpty() &&
          named.value(joinBrowsePath(file.parentPath, file.existingName)) == file.existingVersion;
      place(file, agreed ? file.existingName : file.name, agreed, agreed ? nullptr : taken);
    }
  }
  for (const BrowseBlockedFolder& folder : plan.blocked) {
    if (choice != overwrite) break;
    for (const BrowseUploadCandidate& file : folder.candidates)
      place(file, file.name, false, taken);
  }
  for (const BrowseUploadCandidate& file : plan.unusable) {
    place(file, file.name, false, fileOpError(FileOpErrorKind::unsupportedType));
  }
  Dispatch();
  co_return busy;
}

Task<> BrowseTransferController::CreateFolder(DriveAccess drive, QString path) {
  const QString parent = browseParentOf(path), name = browseBasename(path);
  const std::exception_ptr error = co_await ErrorOf(needs_.repository.mkdir(drive, parent, name));
  if (error) {
    // Few servers have a word of their own for a folder that is there already.
    const auto failure = errorAs<FileOpException>(error);
    const auto refusal = errorAs<TsbrException>(failure ? failure->cause : nullptr);
    if (!refusal || (refusal->code != TSBR_OTHER && refusal->code != TSBR_ALREADY_EXISTS)) {
      std::rethrow_exception(error);
    }
    const FolderListing listing = co_await needs_.repository.list(drive, parent);
    const FileEntryRef there = listing.find(name);
    if (!there || !there->isDir || there->name != name) std::rethrow_exception(error);
  }
  needs_.browser.noteFolderCreated(drive.guid, name, parent);
}

// Before a retry: throws when the name has become that of an item which is not this upload's to
// replace.
Task<> BrowseTransferController::CheckUploadTarget(Job job) {
  const FolderListing folder =
      co_await needs_.repository.listWhole(job->drive, job->row.parentPath());
  job->replaces = job->oldFileIn(folder) != nullptr;
}

}  // namespace ui
