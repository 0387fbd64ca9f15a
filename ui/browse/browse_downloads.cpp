// What BrowseTransferController queues for a download.
#include "common/path.h"
#include "common/scope_exit.h"
#include "ui/browse/browse_errors.h"
#include "ui/browse/browse_transfer_controller.h"
#include "ui/browse/protocol_file_repository.h"
#include "ui/log/ts_log.h"

namespace ui {
namespace {

QString localName(const QString& remote_name) {
  return QString::fromStdString(CleanLocalName(remote_name.toStdString()));
}

// The same for a folder and for a link to it.
QString fingerprintOf(const FolderListing& listing) {
  QStringList lines;
  for (const FileEntryRef& entry : listing.entries) {
    lines.append(entry->name + '/' + fileVersionOf(*entry));
  }
  lines.sort();
  return lines.join('/');
}

}  // namespace

Task<BrowseFailures> BrowseTransferController::downloadEntries(QString driveGuid,
                                                               QString driveLabel,
                                                               FileEntries entries) {
  const int generation = cancel_generation_;
  const QString target = needs_.downloadDir.state();
  const DriveAccess drive = co_await needs_.repository.hold(driveGuid);
  const QStringList on_disk = co_await needs_.local.namesIn(target);
  BrowseFailures busy;
  if (generation != cancel_generation_) co_return busy;

  ConflictNameResolver taken(ConflictNameResolver::Compare::exact);
  for (const QString& name : on_disk) taken.add(name);
  // What is on its way there, and not yet on the disk.
  const QString prefix = target + '/';
  const auto reserve = [&](const QString& path) {
    if (path.startsWith(prefix)) taken.add(path.mid(prefix.size()).section('/', 0, 0));
  };
  QSet<QString> replaced;
  for (const FileEntryRef& entry : entries)
    replaced.insert(browseTransferKey(driveGuid, entry->path));
  for (const auto& [order, job] : rows_) {
    const bool goes = job->row.isTerminal() && replaced.contains(job->row.key());
    if (job->row.kind == BrowseTransferKind::download && !goes) reserve(job->row.localPath);
  }
  for (const QString& path : walking_into_) reserve(path);

  QStringList names;
  for (const FileEntryRef& entry : entries) names.append(localName(entry->name));
  names = taken.claimBatch(names);
  std::vector<Job> folders;
  std::vector<std::multiset<QString>::iterator> reserved;
  const ScopeExit give_up_names([&] {
    for (const auto name : reserved) walking_into_.erase(name);
  });
  for (int i = 0; i < entries.size(); ++i) {
    const Job job = newDownload(drive, driveLabel, *entries[i], joinBrowsePath(target, names[i]));
    if (entries[i]->isDir) {
      folders.push_back(job);
      reserved.push_back(walking_into_.insert(job->row.localPath));
    } else {
      placeJob(job, drive, nullptr, busy);
    }
  }
  dispatch();
  for (const Job& folder : folders) {
    if (generation != cancel_generation_) break;
    const BrowseFailures more = co_await walkFolder(folder, drive);
    busy.insert(busy.end(), more.begin(), more.end());
  }
  co_return busy;
}

// The first files start while the walk goes on.
Task<BrowseFailures> BrowseTransferController::walkFolder(Job top, DriveAccess drive) {
  struct Branch {
    Job folder;
    QStringList ancestors;  // Their fingerprints.
  };
  const int generation = cancel_generation_;
  const QString label = top->row.driveLabel;
  // An upload that the folder has kept from its name is still to be told of.
  const Job earlier = by_key_.value(top->row.key());
  if (earlier && earlier->row.kind == top->row.kind) dismiss(top->row.key());
  BrowseFailures busy;
  std::exception_ptr lapsed;
  std::vector<Branch> stack;
  stack.push_back({top, QStringList()});
  while (!stack.empty()) {
    Branch branch = std::move(stack.back());
    stack.pop_back();
    const BrowseTransfer& folder = branch.folder->row;
    FolderListing listing;
    std::exception_ptr error;
    try {
      if (lapsed) std::rethrow_exception(lapsed);
      listing = co_await needs_.repository.listWhole(drive, folder.remotePath);
      if (drive.session->mayListLinks()) {
        const QString fingerprint = fingerprintOf(listing);
        if (branch.ancestors.contains(fingerprint)) {
          throw FileOpException(FileOpErrorKind::unknown, "the folder is a link to one above it");
        }
        branch.ancestors.append(fingerprint);
      }
    } catch (...) {
      error = std::current_exception();
    }
    if (generation != cancel_generation_) break;
    if (error) {
      if (isReauthRequired(error)) lapsed = error;
      TsLog::w("browse",
               "폴더 다운로드 나열 실패 — 건너뛴다 depth=" +
                   QString::number(browseSegmentsOf(folder.remotePath).size()),
               error);
      placeJob(branch.folder, drive, error, busy);
      publishSoon();
      continue;
    }

    ConflictNameResolver names(
        ConflictNameResolver::Compare::exact);  // Cutting may make two alike.
    for (const FileEntryRef& entry : std::as_const(listing.entries)) {
      const Job job =
          newDownload(drive, label, *entry,
                      joinBrowsePath(folder.localPath, names.claim(localName(entry->name))));
      if (entry->isDir) {
        stack.push_back({job, branch.ancestors});
      } else {
        placeJob(job, drive, nullptr, busy);
      }
    }
    for (const QString& name : std::as_const(listing.unusable)) {
      const Job job =
          newDownload(drive, label, {.path = joinBrowsePath(folder.remotePath, name)}, {});
      job->row.name = name;
      placeJob(job, drive, unusableName(), busy);
    }
    dispatch();
  }
  co_return busy;
}

BrowseTransferController::Job BrowseTransferController::newDownload(const DriveAccess& drive,
                                                                    const QString& driveLabel,
                                                                    const FileEntry& entry,
                                                                    const QString& localPath) {
  const auto job = std::make_shared<Row>();
  job->row = {.driveGuid = drive.guid,
              .driveLabel = driveLabel,
              .remotePath = entry.path,
              .localPath = localPath,
              .name = browseBasename(localPath),
              .total = entry.isDir ? 0 : entry.sizeBytes};
  if (entry.isDir) {
    job->order = FolderDownload{};
  } else {
    job->order = FileDownload{entry.remoteId};
  }
  return job;
}

void BrowseTransferController::placeJob(const Job& job, const DriveAccess& drive,
                                        const std::exception_ptr& error, BrowseFailures& busy) {
  // The failure of one local file is not to hide that of another.
  const Job there = by_key_.value(job->row.key());
  const bool hides = error && there && there->row.kind == BrowseTransferKind::upload &&
                     there->row.status == BrowseTransferStatus::failed &&
                     there->row.localPath != job->row.localPath;
  if (hides || isBusy(job->row.key())) {
    busy.push_back({browseBasename(job->row.remotePath), job->row.remotePath,
                    error ? asOpError(error, job->row.driveGuid)
                          : fileOpError(FileOpErrorKind::alreadyExists)});
    return;
  }
  add(job);
  error ? fail(job, error) : enqueue(job, drive);
}

}  // namespace ui
