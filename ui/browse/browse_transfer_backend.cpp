#include "ui/browse/browse_transfer_backend.h"

#include "browse/tsbrowse.h"
#include "common/scope_exit.h"
#include "ui/browse/browse_errors.h"
#include "ui/browse/browse_local_fs.h"
#include "ui/browse/flow.h"
#include "ui/browse/protocol_file_repository.h"

namespace ui {
namespace {

void throwIfCancelled(const TransferAttempt& attempt) {
  if (attempt.cancelled) throw TsbrException(TSBR_CANCELLED, "cancelled");
}

}  // namespace

TsbrTransferBackend::TsbrTransferBackend(TsbrCalls& calls, TsbrEvents& events,
                                         ProtocolFileRepository& repository, BrowseLocalFs& local)
    : calls_(calls), repository_(repository), local_(local) {
  connect(&events, &TsbrEvents::transferDone, this, [this](const TsbrTransferDone& done) {
    const auto waiting = running_.find(done.opId);
    if (waiting != running_.end()) waiting->second.complete(done);
  });
}

Task<QString> TsbrTransferBackend::download(Attempt attempt, FileEntry file, QString localPath) {
  const std::string record = co_await repository_.fileJsonFor(attempt->drive, file);
  const QString partial = co_await local_.createPartial(localPath);
  const auto start = [&] {
    return calls_.download(attempt->drive.session->handle, record, partial.toStdString(),
                           attempt->opId);
  };
  std::exception_ptr error;
  try {
    co_await awaitEnd(attempt, start);
    throwIfCancelled(*attempt);
    const QString kept = co_await local_.keepPartial(partial, localPath);
    co_return QString(kept);
  } catch (...) {
    error = std::current_exception();
  }
  repository_.forget(attempt->drive, file.path);  // A retry is to look it up anew.
  co_await local_.deletePartial(partial);
  std::rethrow_exception(error);
}

Task<QString> TsbrTransferBackend::upload(Attempt attempt, QString localPath, QString remotePath,
                                          std::string replaced) {
  const std::string folder_id =
      co_await repository_.folderIdFor(attempt->drive, browseParentOf(remotePath));
  const ScopeExit forget([&] { repository_.forget(attempt->drive, remotePath); });
  const auto start = [&] {
    const qint64 handle = attempt->drive.session->handle;
    const std::string path = localPath.toStdString();
    if (!replaced.empty()) return calls_.replace(handle, replaced, path, attempt->opId);
    return calls_.upload(handle, folder_id, path, browseBasename(remotePath).toStdString(),
                         attempt->opId);
  };
  const QString id = co_await awaitEnd(attempt, start);
  co_return QString(id);
}

Task<QString> TsbrTransferBackend::awaitEnd(Attempt attempt,
                                            std::function<Task<JsonObject>()> start) {
  throwIfCancelled(*attempt);
  const qint64 op_id = attempt->opId;
  const Completer<TsbrTransferDone> end = running_[op_id];
  const ScopeExit forget([&] { running_.erase(op_id); });
  co_await start();
  // A cancel that came before the library knew the op id was lost.
  if (attempt->cancelled) co_await calls_.transferCancel(op_id);
  const TsbrTransferDone done = co_await whileAlive(this, end.wait());
  if (!done.ok) throw TsbrException(done.code, done.msg, done.aerror);
  co_return QString(done.newId);
}

Task<> TsbrTransferBackend::cancel(Attempt attempt) {
  attempt->cancelled = true;
  co_await calls_.transferCancel(attempt->opId);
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
