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
  // The new names are to be free now, however long the question was on the screen.
  if (choice == keepBoth && plan.hasConflicts()) {
    plan = co_await makeUploadPlan(&needs_.repository, plan, true);
  }
  BrowseFailures busy;
  std::map<QString, std::exception_ptr> unmade;  // Folders, and what the drive has against them.
  for (const QString& path : std::as_const(plan.foldersToCreate)) {
    if (generation != cancel_generation_) co_return busy;
    const auto above = unmade.find(browseParentOf(path));
    std::exception_ptr error = above == unmade.end() ? nullptr : above->second;
    if (!error) error = co_await errorOf(createFolder(plan.drive, path));
    if (!error) continue;
    if (isReauthRequired(error) || isFileOpError(error, FileOpErrorKind::network))
      std::rethrow_exception(error);
    unmade[path] = error;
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
  const auto is_under_way = [&](const QString& path) {
    return under_way.contains(remoteNameKey(path));
  };

  const std::exception_ptr taken = fileOpError(FileOpErrorKind::alreadyExists);
  const auto place = [&](const BrowseUploadCandidate& file, const QString& name, const Order& order,
                         std::exception_ptr error) {
    const auto* upload = std::get_if<Upload>(&order);
    const bool replaces = upload && !upload->replaced.empty();
    const auto job = std::make_shared<Row>();
    job->row = {.driveGuid = plan.drive.guid,
                .driveLabel = plan.driveLabel,
                .remotePath = joinBrowsePath(file.parentPath, name),
                .localPath = file.localPath,
                .name = name,
                .kind = BrowseTransferKind::upload,
                .total = file.size,
                .overwrite = replaces};
    job->order = order;
    // Two spellings that are both on the drive are two files; otherwise they may be one.
    if (!replaces && is_under_way(job->row.remotePath)) {
      return busy.push_back({name, job->row.remotePath, taken});
    }
    if (const auto folder = unmade.find(file.parentPath); folder != unmade.end())
      error = folder->second;
    placeJob(job, plan.drive, error, busy);
    if (!error) return;
    TsLog::w("browse",
             "업로드 항목 실패 drive_guid=" + plan.drive.guid + " msg=" + job->row.errorMessage);
  };

  for (const BrowseUploadCandidate& file : plan.candidates) {
    const bool taken_soon = is_under_way(joinBrowsePath(file.parentPath, file.name));
    if (choice == keepBoth && (file.conflict || taken_soon)) {
      place(file, plan.existingNames[file.parentPath].claim(file.name), Upload(), nullptr);
    } else if (!file.conflict) {
      place(file, file.name, Upload(), nullptr);
    } else if (choice == overwrite && !file.existing.empty()) {
      place(file, file.existingName, Upload{file.existing}, nullptr);
    } else if (choice == overwrite) {
      place(file, file.name, Upload(), taken);
    }
  }
  for (const BrowseBlockedFolder& folder : plan.blocked) {
    if (choice != overwrite) break;
    for (const BrowseUploadCandidate& file : folder.candidates)
      place(file, file.name, Upload(), taken);
  }
  for (const BrowseUploadCandidate& file : plan.unusable)
    place(file, file.name, Upload(), unusableName());
  for (const BrowseUploadCandidate& folder : plan.unreadable)
    place(folder, folder.name, FolderUpload{plan.currentPath},
          fileOpError(FileOpErrorKind::permissionDenied));
  dispatch();
  co_return busy;
}

// There is nobody to ask now, so what has come to be there stays beside it.
Task<BrowseFailures> BrowseTransferController::uploadFolder(Job folder, DriveAccess drive) {
  const int generation = cancel_generation_;
  const BrowseTransfer& row = folder->row;
  BrowseUploadPlan request{.drive = drive,
                           .driveLabel = row.driveLabel,
                           .currentPath = std::get<FolderUpload>(folder->order).into};
  const QStringList above =
      browseSegmentsOf(row.parentPath()).mid(browseSegmentsOf(request.currentPath).size());
  BrowseFailures failures;
  try {
    request.files = co_await needs_.local.walk(QStringList(), QStringList(row.localPath));
    for (BrowseLocalFile& file : request.files)
      file.remoteDir = joinBrowsePath(above.join('/'), file.remoteDir);
    const BrowseUploadPlan plan =
        co_await makeUploadPlan(&needs_.repository, std::move(request), true);
    if (generation == cancel_generation_)
      failures = co_await startUploads(plan, BrowseConflictChoice::keepBoth);
  } catch (...) {
    failures.push_back({row.name, row.remotePath, std::current_exception()});
  }
  co_return failures;
}

Task<> BrowseTransferController::createFolder(DriveAccess drive, QString path) {
  const QString parent = browseParentOf(path), name = browseBasename(path);
  const std::exception_ptr error = co_await errorOf(needs_.repository.mkdir(drive, parent, name));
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

}  // namespace ui
