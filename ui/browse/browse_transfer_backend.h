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
struct FolderListing;

// A transfer with what it takes to run it, and to run it again.
struct TransferJob {
  // The file that this upload may replace; null when its name is free. Throws alreadyExists for any
  // other item of that name, and for that file when it has changed since the user was asked.
  FileEntryRef oldFileIn(const FolderListing& folder) const;

  BrowseTransfer row;
  DriveAccess drive;
  // Of the file that it downloads or replaces; after an upload, of the new one.
  QString remoteId;
  bool replaces = false;    // An upload: a file has its name now.
  QString replacedVersion;  // fileVersionOf that file, when the user was asked.
  QString temporaryName;    // Under which the last attempt sent it, if any.
  bool started = false;     // The library has taken it on.
  bool cancelRequested = false;
  // There while the finished file is being put in its place. It is too late to cancel then.
  // Gives false when that fails and the file is sent once more.
  std::optional<Completer<bool>> committing;

  // What failed attempts have left on the server.
  QStringList leftovers;  // Temporary names.
  QString stranded;  // The one of them that holds the whole file, while the old one may be gone.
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
  Task<> ThrowIfTaken(Job job);
  // Gives the whole file, under a temporary name. The job is committing then.
  Task<FileEntry> SendAside(Job job);
  // False when the server won't rename.
  Task<bool> GiveName(Job job, FileEntry copy);
  // Throws unless the copy has its name then.
  Task<> Rename(Job job, FileEntry copy);
  Task<> Overwrite(Job job);
  Task<> RemoveOldFile(Job job, FileEntry old, QString temporaryName);
  Task<> RemoveLeftovers(Job job, DriveAccess drive, QStringList names);
  // Gives the id of the new file.
  Task<QString> Send(Job job, QString name);
  // `start` has the library begin the job's op id.
  Task<TsbrTransferDone> AwaitEnd(Job job, std::function<Task<JsonObject>()> start);

  TsbrCalls& calls_;
  ProtocolFileRepository& repository_;
  BrowseLocalFs& local_;
  TakenNames taken_names_;
  std::map<qint64, Completer<TsbrTransferDone>> running_;
};

}  // namespace ui
