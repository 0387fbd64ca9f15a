#pragma once

#include <QObject>
#include <map>

#include "ui/browse/browse_session.h"
#include "ui/browse/browse_transfer.h"
#include "ui/browse/taken_names.h"
#include "ui/browse/tsbrowse_calls.h"
#include "ui/state/completer.h"

namespace ui {

class BrowseLocalFs;
class ProtocolFileRepository;

// A transfer with what it takes to run it, and to run it again.
struct TransferJob {
  BrowseTransfer row;
  DriveAccess drive;
  // Of the file that it downloads or replaces; after an upload, of the new one.
  QString remoteId;
  bool replaces = false;  // An upload: a file has its name now.
  bool cancelRequested = false;
  // There while the finished file is being put in its place. It is too late to cancel then.
  std::optional<Completer<>> committing;

  // What failed attempts have left on the server.
  bool leftStump = false;  // Under the real name.
  QStringList leftovers;   // Temporary names.
  QString stranded;        // The one of them that holds the whole file, while the old one is gone.
};

struct BrowseTransferProgress {
  qint64 total = 0;
  qint64 transferred = 0;
  double speed = 0;
};

// Carries out one transfer so that neither end loses a file: the bytes go under a temporary name
// wherever the real one is, or may become, another file's.
class TsbrTransferBackend : public QObject {
 public:
  using Job = std::shared_ptr<TransferJob>;

  TsbrTransferBackend(Clock& clock, TsbrCalls& calls, TsbrEvents& events,
                      ProtocolFileRepository& repository, BrowseLocalFs& local);

  // Ends when the file is in its place. Throws otherwise: TsbrException with the library's code,
  // TSBR_CANCELLED among them, or what the repository or the local disk throw.
  Task<> run(Job job);
  Task<> cancel(Job job);
  // Nothing unless the library is at it.
  Task<std::optional<BrowseTransferProgress>> progress(qint64 opId);

 private:
  Task<> Download(Job job);
  Task<> SendNew(Job job);
  Task<> Overwrite(Job job);
  Task<> PutInPlace(Job job, QString temporaryName);
  Task<> RemoveLeftovers(Job job, DriveAccess drive, QStringList names);
  Task<> Send(Job job, QString name);
  // `start` has the library begin the job's op id.
  Task<TsbrTransferDone> AwaitEnd(Job job, std::function<Task<JsonObject>()> start);

  TsbrCalls& calls_;
  ProtocolFileRepository& repository_;
  BrowseLocalFs& local_;
  TakenNames taken_names_;
  std::map<qint64, Completer<TsbrTransferDone>> running_;
};

}  // namespace ui
