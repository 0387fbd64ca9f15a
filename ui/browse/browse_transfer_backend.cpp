#include "ui/browse/browse_transfer_backend.h"

#include "browse/tsbrowse.h"
#include "common/scope_exit.h"
#include "ui/browse/browse_errors.h"
#include "ui/browse/browse_local_fs.h"
#include "ui/browse/conflict_name_resolver.h"
#include "ui/browse/flow.h"
#include "ui/browse/protocol_file_repository.h"

namespace ui {
namespace {

void ThrowIfCancelled(const TransferJob& job) {
  if (job.cancelRequested) throw TsbrException(TSBR_CANCELLED, "cancelled");
}

void ThrowUnlessOk(const TsbrTransferDone& done) {
  if (!done.ok) throw TsbrException(done.code, done.msg, done.aerror);
}

// Such a file is there about as soon as a rename would be.
constexpr qint64 kSmallFile = 256 << 10;

// Whether a new file has to go up under a temporary name.
bool GoesAside(const TransferJob& job) {
  const TsbrSession& session = *job.drive.session;
  if (session.refusesRenames || !session.uploadReplaces()) return false;
  return session.writesInPlace() || job.row.total > kSmallFile;
}

}  // namespace

FileEntryRef TransferJob::oldFileIn(const FolderListing& folder) const {
  FileEntryRef old = folder.find(row.remoteName());
  if (row.overwrite && drive.session->allowsTwins()) {
    const auto found = std::ranges::find(folder.entries, remoteId, &FileEntry::remoteId);
    old = found == folder.entries.end() ? nullptr : *found;
  } else if (old && (!row.overwrite || old->path != row.remotePath)) {
    throw FileOpException(FileOpErrorKind::alreadyExists);
  }
  if (old && fileVersionOf(*old) != replacedVersion) {
    throw FileOpException(FileOpErrorKind::alreadyExists);
  }
  return old;
}

TsbrTransferBackend::TsbrTransferBackend(Clock& clock, TsbrCalls& calls, TsbrEvents& events,
                                         ProtocolFileRepository& repository, BrowseLocalFs& local)
    : calls_(calls), repository_(repository), local_(local), taken_names_(clock, repository) {
  connect(&events, &TsbrEvents::transferDone, this, [this](const TsbrTransferDone& done) {
    const auto waiting = running_.find(done.opId);
    if (waiting != running_.end()) waiting->second.Complete(done);
  });
}

Task<> TsbrTransferBackend::run(Job job) {
  job->drive = co_await repository_.hold(job->drive);
  const ScopeExit end_of_commit([&] {
    if (job->committing) std::exchange(job->committing, std::nullopt)->Complete(true);
  });
  if (job->row.kind == BrowseTransferKind::download) co_return co_await Download(job);

  if (job->replaces && job->drive.session->type == "google_photo") {  // It deletes nothing.
    throw FileOpException(FileOpErrorKind::unsupportedType);
  }
  Task<> upload = job->replaces ? Overwrite(job) : SendNew(job);
  const std::exception_ptr error = co_await ErrorOf(std::move(upload));
  repository_.forget(job->drive, job->row.remotePath);
  // Where the old file is gone, the stranded copy is the server's only one until this succeeds.
  QStringList useless = job->leftovers;
  if (error) useless.removeAll(job->stranded);
  if (!useless.isEmpty()) Spawn(RemoveLeftovers(job, job->drive, useless));
  if (error) std::rethrow_exception(error);
}

Task<> TsbrTransferBackend::Download(Job job) {
  const FileEntry file{.path = job->row.remotePath, .remoteId = job->remoteId};
  const std::string record = co_await repository_.fileJsonFor(job->drive, file);
  const QString partial = co_await local_.createPartial(job->row.localPath);
  const auto start = [&] {
    return calls_.download(job->drive.session->handle, record, partial.toStdString(),
                           job->row.opId);
  };
  std::exception_ptr error;
  try {
    const TsbrTransferDone done = co_await AwaitEnd(job, start);
    ThrowUnlessOk(done);
    ThrowIfCancelled(*job);
    job->committing.emplace();
    job->row.localPath = co_await local_.keepPartial(partial, job->row.localPath);
    job->row.name = browseBasename(job->row.localPath);
    co_return;
  } catch (...) {
    error = std::current_exception();
  }
  repository_.forget(job->drive, file.path);  // A retry is to look it up anew.
  co_await local_.deletePartial(partial);
  std::rethrow_exception(error);
}

Task<> TsbrTransferBackend::SendNew(Job job) {
  const bool goes_aside = GoesAside(*job);
  if (goes_aside) {
    if (job->row.total > kSmallFile) co_await ThrowIfTaken(job);  // Rather than after hours.
    const FileEntry copy = co_await SendAside(job);
    co_await ThrowIfTaken(job);
    const bool named = co_await GiveName(job, copy);
    if (named) co_return;
    std::exchange(job->committing, std::nullopt)->Complete(false);
  }
  if (!job->drive.session->allowsTwins()) co_await ThrowIfTaken(job);
  job->remoteId = co_await Send(job, job->row.remoteName());
  // A drop box takes files and nothing else. Had this been refused too, it was for the name.
  if (goes_aside) job->drive.session->refusesRenames = true;
}

Task<> TsbrTransferBackend::ThrowIfTaken(Job job) {
  const bool taken =
      co_await taken_names_.contains(job->drive, job->row.remotePath, job->row.total > kSmallFile);
  if (taken) throw FileOpException(FileOpErrorKind::alreadyExists);
}

Task<FileEntry> TsbrTransferBackend::SendAside(Job job) {
  const QString name = temporaryNameFor(job->row.remoteName(), "upload");
  job->leftovers.append(job->temporaryName = name);
  const QString id = co_await Send(job, name);
  ThrowIfCancelled(*job);
  job->committing.emplace();
  co_return makeFileEntry(job->row.parentPath(), name, false, job->row.total, {}, id);
}

Task<bool> TsbrTransferBackend::GiveName(Job job, FileEntry copy) {
  std::exception_ptr error;
  try {
    if (job->drive.session->isFtpFamily()) co_await repository_.noteNewFile(job->drive, copy);
    co_await Rename(job, copy);
    co_return true;
  } catch (...) {
    error = std::current_exception();
  }
  // A refusal and a lost line can have one code. A listing tells them apart.
  if (isReauthRequired(error) || isFileOpError(error, FileOpErrorKind::network)) {
    std::rethrow_exception(error);
  }
  const FolderListing folder = co_await repository_.listWhole(job->drive, job->row.parentPath());
  if (folder.find(job->row.remoteName())) throw FileOpException(FileOpErrorKind::alreadyExists);
  if (!folder.find(copy.name)) std::rethrow_exception(error);
  co_return false;
}

// A refusal, a line that broke before the server did it and one that broke before it said so look
// alike. A listing and a second try tell them apart.
Task<> TsbrTransferBackend::Rename(Job job, FileEntry copy) {
  const QString name = job->row.remoteName();
  for (bool last_try = false;; last_try = true) {
    std::exception_ptr error;
    try {
      job->remoteId = co_await repository_.rename(job->drive, copy, name);
      break;
    } catch (...) {
      error = std::current_exception();
    }
    FolderListing folder;
    try {
      folder = co_await repository_.listWhole(job->drive, job->row.parentPath());
    } catch (...) {  // The first error is the one to tell.
    }
    const FileEntryRef named = folder.find(name);
    const bool still_aside = folder.find(copy.name) != nullptr;
    if (still_aside && !named && !last_try) continue;
    if (still_aside || !named || named->isDir || named->sizeBytes != copy.sizeBytes) {
      std::rethrow_exception(error);
    }
    job->remoteId = named->remoteId;
    break;
  }
  job->leftovers.removeAll(copy.name);
}

Task<> TsbrTransferBackend::Overwrite(Job job) {
  // B2 renames nothing, but shows a new version only once it is whole.
  if (job->drive.session->type == "backblazeb2") {
    const FolderListing folder = co_await repository_.listWhole(job->drive, job->row.parentPath());
    job->oldFileIn(folder);
    job->remoteId = co_await Send(job, job->row.remoteName());
    co_return;
  }
  const FileEntry sent = co_await SendAside(job);
  const FolderListing folder = co_await repository_.listWhole(job->drive, job->row.parentPath());
  const FileEntryRef copy = folder.find(sent.name);
  if (!copy) throw FileOpException(FileOpErrorKind::notFound);
  if (const FileEntryRef old = job->oldFileIn(folder)) co_await RemoveOldFile(job, *old, sent.name);
  job->stranded = sent.name;
  co_await Rename(job, *copy);
  job->stranded.clear();
}

// After a failure the new copy is given up only when the old file is seen to be there still: the
// server may have done it, and only its answer be lost.
Task<> TsbrTransferBackend::RemoveOldFile(Job job, FileEntry old, QString temporaryName) {
  const std::exception_ptr error = co_await ErrorOf(repository_.remove(job->drive, old));
  if (!error || isFileOpError(error, FileOpErrorKind::notFound)) co_return;
  job->stranded = temporaryName;
  if (!isFileOpError(error, FileOpErrorKind::network)) {
    const FolderListing folder = co_await repository_.list(job->drive, job->row.parentPath());
    if (std::ranges::count(folder.entries, old.remoteId, &FileEntry::remoteId) > 0) {
      job->stranded.clear();
    }
  }
  std::rethrow_exception(error);
}

// What can't be removed now is tried again after the next attempt.
Task<> TsbrTransferBackend::RemoveLeftovers(Job job, DriveAccess drive, QStringList names) {
  const QString folder = job->row.parentPath();
  for (const QString& name : std::as_const(names)) {
    const FileEntry leftover{.path = joinBrowsePath(folder, name)};
    const std::exception_ptr error = co_await ErrorOf(repository_.remove(drive, leftover));
    if (!error || isFileOpError(error, FileOpErrorKind::notFound)) job->leftovers.removeAll(name);
  }
}

Task<QString> TsbrTransferBackend::Send(Job job, QString name) {
  const std::string parent_id = co_await repository_.folderIdFor(job->drive, job->row.parentPath());
  const auto start = [&] {
    return calls_.upload(job->drive.session->handle, parent_id, job->row.localPath.toStdString(),
                         name.toStdString(), job->row.opId);
  };
  const TsbrTransferDone done = co_await AwaitEnd(job, start);
  ThrowUnlessOk(done);
  co_return QString(done.newId);
}

Task<TsbrTransferDone> TsbrTransferBackend::AwaitEnd(Job job,
                                                     std::function<Task<JsonObject>()> start) {
  ThrowIfCancelled(*job);
  const qint64 op_id = job->row.opId;
  const Completer<TsbrTransferDone> end = running_[op_id];
  const ScopeExit forget([&] { running_.erase(op_id); });
  co_await start();
  job->started = true;
  // A cancel that came before the library knew the op id was lost.
  if (job->cancelRequested) co_await calls_.transferCancel(op_id);
  co_return co_await WhileAlive(this, end.Wait());
}

Task<> TsbrTransferBackend::cancel(Job job) {
  if (job->committing) {
    const bool ended = co_await WhileAlive(this, job->committing->Wait());
    if (ended) co_return;
  }
  job->cancelRequested = true;
  co_await calls_.transferCancel(job->row.opId);
}

Task<std::optional<BrowseTransferProgress>> TsbrTransferBackend::progress(qint64 opId) {
  const std::optional<JsonObject> answer = co_await calls_.transferProgress(opId);
  if (!answer) co_return std::nullopt;
  const BrowseTransferProgress progress{.total = answer->NumberAt("total"),
                                        .transferred = answer->NumberAt("transferred"),
                                        .speed = (*answer)["speed"]};
  co_return progress;
}

}  // namespace ui
