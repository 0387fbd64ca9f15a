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

// The file that an upload is to replace, if it is still there.
FileEntryRef OldFileOf(const TransferJob& job, const FolderListing& folder) {
  if (job.drive.session->allowsTwins()) {
    const auto found = std::ranges::find(folder.entries, job.remoteId, &FileEntry::remoteId);
    return found == folder.entries.end() ? nullptr : *found;
  }
  const FileEntryRef old = folder.find(job.row.remoteName());
  if (old && (old->isDir || old->path != job.row.remotePath)) {
    throw FileOpException(FileOpErrorKind::alreadyExists);
  }
  return old;
}

}  // namespace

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
    if (job->committing) std::exchange(job->committing, std::nullopt)->Complete();
  });
  if (job->row.kind == BrowseTransferKind::download) co_return co_await Download(job);

  const QString type = job->drive.session->type;
  if (job->replaces && type == "google_photo") {  // It deletes nothing.
    throw FileOpException(FileOpErrorKind::unsupportedType);
  }
  // B2 renames nothing, but shows a new version only once it is whole.
  Task<> upload = !job->replaces          ? SendNew(job)
                  : type == "backblazeb2" ? Send(job, job->row.remoteName())
                                          : Overwrite(job);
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
  if (!job->drive.session->allowsTwins()) {  // There an upload replaces nothing.
    const bool taken = co_await taken_names_.contains(job->drive, job->row.remotePath);
    if (taken) throw FileOpException(FileOpErrorKind::alreadyExists);
  }
  co_await Send(job, job->row.remoteName());
}

Task<> TsbrTransferBackend::Overwrite(Job job) {
  const QString temporary_name = temporaryNameFor(job->row.remoteName(), "upload");
  const QString old_id = job->remoteId;
  job->leftovers.append(temporary_name);
  co_await Send(job, temporary_name);
  job->remoteId = old_id;
  ThrowIfCancelled(*job);
  job->committing.emplace();
  co_await PutInPlace(job, temporary_name);
  job->leftovers.removeAll(temporary_name);
}

Task<> TsbrTransferBackend::PutInPlace(Job job, QString temporaryName) {
  const FolderListing folder = co_await repository_.listWhole(job->drive, job->row.parentPath());
  const FileEntryRef fresh = folder.find(temporaryName);
  if (!fresh) throw FileOpException(FileOpErrorKind::notFound);
  if (const FileEntryRef old = OldFileOf(*job, folder)) {
    const std::exception_ptr error = co_await ErrorOf(repository_.remove(job->drive, *old));
    if (error && !isFileOpError(error, FileOpErrorKind::notFound)) {
      // Without an answer, the old file may be gone all the same.
      if (isFileOpError(error, FileOpErrorKind::network)) job->stranded = temporaryName;
      std::rethrow_exception(error);
    }
  }
  job->stranded = temporaryName;
  job->remoteId = co_await repository_.rename(job->drive, *fresh, job->row.remoteName());
  job->stranded.clear();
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

Task<> TsbrTransferBackend::Send(Job job, QString name) {
  const std::string parent_id = co_await repository_.folderIdFor(job->drive, job->row.parentPath());
  const auto start = [&] {
    return calls_.upload(job->drive.session->handle, parent_id, job->row.localPath.toStdString(),
                         name.toStdString(), job->row.opId);
  };
  const TsbrTransferDone done = co_await AwaitEnd(job, start);
  if (done.leftStump && name == job->row.remoteName()) job->leftStump = true;
  ThrowUnlessOk(done);
  job->remoteId = done.newId;
}

Task<TsbrTransferDone> TsbrTransferBackend::AwaitEnd(Job job,
                                                     std::function<Task<JsonObject>()> start) {
  ThrowIfCancelled(*job);
  const qint64 op_id = job->row.opId;
  const Completer<TsbrTransferDone> end = running_[op_id];
  const ScopeExit forget([&] { running_.erase(op_id); });
  co_await start();
  // A cancel that came before the library knew the op id was lost.
  if (job->cancelRequested) co_await calls_.transferCancel(op_id);
  co_return co_await WhileAlive(this, end.Wait());
}

Task<> TsbrTransferBackend::cancel(Job job) {
  if (job->committing) co_return co_await WhileAlive(this, job->committing->Wait());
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
