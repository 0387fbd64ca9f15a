#pragma once

#include <QObject>
#include <map>

#include "ui/browse/browse_session.h"
#include "ui/browse/file_entry.h"
#include "ui/browse/tsbrowse_calls.h"
#include "ui/state/completer.h"

namespace ui {

class BrowseLocalFs;
class ProtocolFileRepository;

// One try to carry out a transfer.
struct TransferAttempt {
  explicit TransferAttempt(DriveAccess held) : drive(std::move(held)) {}

  DriveAccess drive;
  const qint64 opId = TsbrCalls::newId();
  bool cancelled = false;  // It may succeed all the same: then the cancel came too late.
};

struct BrowseTransferProgress {
  qint64 total = 0;
  qint64 transferred = 0;
  double speed = 0;
};

// Carries out one transfer so that neither end loses a file. Where a file gets its name on the
// drive is the library's business (browse/placement.h).
class TsbrTransferBackend : public QObject {
 public:
  using Attempt = std::shared_ptr<TransferAttempt>;

  TsbrTransferBackend(TsbrCalls& calls, TsbrEvents& events, ProtocolFileRepository& repository,
                      BrowseLocalFs& local);

  // These end when the file is in its place. They throw otherwise: TsbrException with the library's
  // code, TSBR_CANCELLED among them, or what the repository or the local disk throw.

  // Gives the local file, which gets another name when the wanted one is taken.
  Task<QString> download(Attempt attempt, FileEntry file, QString localPath);
  // Gives the remote file's id. `replaced` is the record of the file that it may replace, or empty.
  Task<QString> upload(Attempt attempt, QString localPath, QString remotePath,
                       std::string replaced);

  Task<> cancel(Attempt attempt);
  // Nothing unless the library is at it.
  Task<std::optional<BrowseTransferProgress>> progress(qint64 opId);

 private:
  // `start` has the library begin the attempt's op id.
  Task<QString> awaitEnd(Attempt attempt, std::function<Task<JsonObject>()> start);

  TsbrCalls& calls_;
  ProtocolFileRepository& repository_;
  BrowseLocalFs& local_;
  std::map<qint64, Completer<TsbrTransferDone>> running_;
};

}  // namespace ui
