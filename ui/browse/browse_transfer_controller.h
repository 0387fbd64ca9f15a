#pragma once

#include <deque>
#include <map>
#include <set>
#include <variant>

#include "ui/browse/browse_controller.h"
#include "ui/browse/browse_transfer.h"
#include "ui/browse/browse_transfer_backend.h"
#include "ui/browse/browse_upload_plan.h"

namespace ui {

class DriveLockController;
class LocalizationScope;

// The list of the browser's downloads and uploads, and the queue that runs them in order.
// Whatever the user asked for and is not copied ends as a failed row or, where the row's place is
// taken, among the failures that the queuing call gives back.
class BrowseTransferController : public StateHolder<BrowseTransferState> {
  Q_OBJECT

 public:
  static constexpr int kMostActive = 3;  // Of each kind.

  struct Needs {
    Clock& clock;
    const LocalizationScope& l10n;
    const StateHolder<QString>& downloadDir;
    TsbrSessionManager& sessions;
    ProtocolFileRepository& repository;
    BrowseLocalFs& local;
    TsbrTransferBackend& backend;
    BrowseController& browser;
    DriveLockController& locks;
  };
  explicit BrowseTransferController(const Needs& needs);

  // Into the download folder, under names that are free there. Ends when all is queued; throws
  // when the drive can't be opened.
  Task<BrowseFailures> downloadEntries(QString driveGuid, QString driveLabel, FileEntries entries);

  // Changes nothing. Throws when a remote folder can't be listed.
  Task<BrowseUploadPlan> planUploads(QString driveGuid, QString driveLabel, QString currentPath,
                                     QStringList localFiles, QStringList localFolders);
  // Makes the folders and queues the files. When it throws, nothing is queued. `choice` is about
  // the conflicts of `plan`: only those are left out, or overwritten as long as they are unchanged.
  // `keepBoth` also spares the names that other uploads are about to take; else those files fail.
  Task<BrowseFailures> startUploads(BrowseUploadPlan plan, BrowseConflictChoice choice);

  // These two end when the cancels are issued; an active row stays so until its transfer has ended.
  Task<> cancel(QString key);
  Task<> cancelAll();
  // Until none is active, and what the last ones left on the local disk is gone.
  Task<> idle();

  // These act on rows that have ended. An upload whose name has been taken meanwhile fails again.
  Task<> retry(QString key);
  void dismiss(const QString& key);
  void dismissFinishedDownloads();
  // At sign-out, after cancelAll: empties the list.
  void reset();

  const StateHolder<int>& activeCount() const { return active_count_; }

 signals:
  void downloadCompleted(const QString& localPath);
  // These two not for one that a new sign-in begins anew.
  void downloadFailed();
  void uploadFailed(const QString& name);

 private:
  // What a row is about, in every attempt.
  struct FileDownload {
    QString remoteId;
  };
  struct FolderDownload {};  // Its content could not be queued, and a retry begins with that.
  struct Upload {
    std::string replaced;  // The record of the file that it may replace; empty for a new name.
  };
  struct FolderUpload {  // The local folder could not be read, and a retry begins with that.
    QString into;        // The folder on the drive that the user has uploaded into.
  };
  using Order = std::variant<FileDownload, FolderDownload, Upload, FolderUpload>;

  // Where a row stands. Only these four follow each other: waiting, running, ended, and after a
  // retry a new row that waits.
  struct Waiting {
    DriveAccess drive;  // Without a session, which a retry has yet to get, it is in no lane.
  };
  struct Running {
    TsbrTransferBackend::Attempt attempt;
  };
  struct Ended {
    BrowseTransferStatus how;
    bool lapsed = false;  // For an expired sign-in: it begins anew after the next one.
  };

  struct Row {
    BrowseTransfer row;  // As the screens see it; Enter keeps its status in step.
    Order order;
    std::variant<Waiting, Running, Ended> stage;
    std::shared_ptr<const BrowseTransfer> shown;  // Null when `row` has changed since.
  };
  using Job = std::shared_ptr<Row>;
  // One drive's part of the queue.
  struct Lane {
    std::deque<qint64> waiting[2];  // Orders, by kind. Those of cancelled rows are passed over.
    int active = 0;
    bool held = false;  // Until the drive has a new session.
  };

  // ---- browse_transfer_controller.cpp
  bool isBusy(const QString& key) const;
  void enter(const Job& job, std::variant<Waiting, Running, Ended> stage);
  // Puts the row, which waits, at the end of the list, in place of an ended one with its key.
  void add(const Job& job);
  // Once its drive has a session.
  void enqueue(const Job& job, const DriveAccess& drive);
  void drop(const QString& key);
  // Ended rows that no list shows.
  void dropUnseen();
  bool isListed(const Job& job) const;
  Task<> cancelJob(const Job& running);
  void end(const Job& job, Ended end);
  void fail(const Job& job, const std::exception_ptr& error);
  std::exception_ptr unusableName() const;
  void dispatch();
  Job takeNext(BrowseTransferKind kind);
  Task<> run(Job job);
  Task<> carryOut(Job job, TsbrTransferBackend::Attempt attempt);
  void onLapsedSignIn(const Job& job, const std::exception_ptr& error);
  void resume(const QString& driveGuid);
  Task<> pollOnce();
  void publish();
  void publishSoon();

  // ---- browse_downloads.cpp
  Task<BrowseFailures> walkFolder(Job top, DriveAccess drive);
  static Job newDownload(const DriveAccess& drive, const QString& driveLabel,
                         const FileEntry& entry, const QString& localPath);
  // Queues it or, with an error, lists it as failed. A busy one goes to `busy` instead.
  void placeJob(const Job& job, const DriveAccess& drive, const std::exception_ptr& error,
                BrowseFailures& busy);

  // ---- browse_uploads.cpp
  Task<> createFolder(DriveAccess drive, QString path);
  Task<BrowseFailures> uploadFolder(Job folder, DriveAccess drive);

  const Needs needs_;
  std::map<qint64, Job> rows_;  // By order.
  QHash<QString, Job> by_key_;
  std::map<QString, Lane> lanes_;
  std::vector<Job> running_;
  Completer<> idle_;
  qint64 next_order_ = 0;
  int live_ = 0;
  int cancel_generation_ = 0;
  std::multiset<QString> walking_into_;  // Local folders whose files are still being queued.
  Value<int> active_count_;
  Timer poll_timer_, publish_timer_;
};

}  // namespace ui
