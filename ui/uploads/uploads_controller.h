// The uploads of the mounted drives, as the service's events tell of them, and the user's commands
// for the failed ones. However many events come, the state changes at most every 200 ms; only what
// the user clicks shows at once.
#pragma once

#include <map>

#include "ui/state/clock.h"
#include "ui/state/state_holder.h"
#include "ui/uploads/upload_event.h"
#include "ui/uploads/uploads_state.h"

namespace ui {

class AgentChannel;
class FreeSaveTargets;

class UploadsController : public StateHolder<UploadsState> {
  Q_OBJECT

 public:
  using RecoveredCopies = QHash<QString, QString>;  // By the upload's key.

  struct Needs {
    Clock& clock;
    FsChannel& service;
    AgentChannel* agent = nullptr;  // The rest serves only failed uploads.
    // Nothing counts as mounted.
    std::function<std::optional<bool>(const UploadItem&)> isDriveMounted;
    // Whether FSKit serves the drives: then a file is saved by copying, and is never kept.
    std::function<Task<bool>()> saveByCopy;
    std::function<Task<RecoveredCopies>(QStringList keys)> findRecovered;
  };
  explicit UploadsController(Needs needs);

  // Forgets all uploads; commands that are running stop.
  void reset();
  // A "disconnected" of the service does this by itself. For a service that has died, and whose
  // drive could not be mounted again, the agent sends one.
  void endMount(const JsonObject& event);
  // Lists what lies in the recovery folder, but for files that a mounted drive is sending anew.
  // `copies` are all that there are. Those that the user has taken off the list stay off.
  void showRecovered(const RecoveredCopies& copies);

  void toggleSelected(const QString& key);
  void selectAllFailed();
  void clearSelection();

  bool isKnownUnmounted(const UploadItem& item) const;

  // They end when all keys are done, and throw nothing: failures stand in the state.
  Task<> retry(QStringList keys);
  // Skips a file that has been saved anew since the state with that `lastArrival`, which is the one
  // that the user was asked about.
  Task<> cancel(QStringList keys, qint64 lastArrival);
  Task<> cancel(QStringList keys) { return cancel(keys, sequence_); }
  Task<> saveOne(QString key, QString targetPath);
  // Each under its drive's name and its path there. No existing file is replaced.
  Task<> saveToFolder(QString folder, QStringList keys);

 signals:
  // Once for each upload that fails, at once.
  void uploadFailed(const QString& fileName);
  // A delete or rename of which nobody else tells the user.
  void changeFailed(const QString& fileName);
  // Such a delete has found that somebody else has saved the file.
  void deleteSparedOthersWork(const QString& fileName);
  // Such a rename has found its new name taken.
  void renameFoundNameTaken(const QString& newName);
  // A file was changed elsewhere and can't be opened until its drive is mounted again.
  void itemStale(const QString& fileName);

 private:
  struct Place {
    qint64 order;
    qint64 arrival;  // A new one with each beginning of the upload.
  };
  // The upload that a command was given for. By the time of its answer, the row may be another's.
  struct Job {
    UploadItemPtr item;
    qint64 arrival;
  };
  enum class Outcome { done, skipped, failed, needsMount };
  // False when it has skipped the item.
  using Command = std::function<Task<bool>(Job)>;

  // ---- uploads_controller.cpp
  void onEvent(const FsEvent& event);
  void endUnderWay(const QString& mount, const QString& label);
  void store(UploadItem item, bool begins);
  void remove(const QString& key);
  void publish();
  void publishLater();
  void publishSoon();  // At once, unless the last time was a moment ago.

  // ---- upload_commands.cpp
  Task<> runBatch(QStringList keys, UploadAction action, Command command);
  Task<Outcome> runOne(QString key, UploadAction action, Command command);
  Task<Outcome> afterFailure(Job job, UploadAction action, std::exception_ptr error);
  Task<> findUnsent(std::vector<Job> unsent);
  void showKept(UploadItem row, const QString& copy);
  // Nothing when the drives keep no files.
  Task<std::optional<RecoveredCopies>> findRecovered(QStringList keys);
  Task<bool> retryJob(Job job);
  Task<bool> cancelJob(Job job);
  Task<bool> saveJob(Job job, QString target, std::shared_ptr<FreeSaveTargets> free_targets);
  Task<> copyOne(Job job, QString target);
  bool isSameJob(const Job& job) const;
  // Does nothing when the row no longer stands for that job.
  void change(const Job& job, const std::function<void(UploadItem&)>& edit);

  const Needs needs_;
  RecoveredCopies recovered_;  // As last listed.
  UploadsState live_;          // Its `items` stay empty.
  QHash<QString, Place> places_;
  std::map<qint64, UploadItemPtr> ordered_;
  UploadsState::Items shown_finished_;  // They are gone from the next publication.
  qint64 sequence_ = 0;
  int generation_ = 0;
  std::optional<Duration> published_at_;
  Timer throttle_;
};

}  // namespace ui
