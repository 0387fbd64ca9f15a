#pragma once

#include "ui/browse/browser_state.h"
#include "ui/browse/tsbr_session_manager.h"
#include "ui/state/async_value.h"
#include "ui/state/state_holder.h"

namespace ui {

class BrowseRecentDrives;
class ProtocolFileRepository;

// Entries as the user saw them when asking for a change. It goes to these, wherever the browser is
// by then.
struct BrowseBatch {
  QString driveGuid;
  QString folder;
  FileEntries entries;
};

struct BrowseFailure {
  QString name;
  QString path;
  std::exception_ptr error;
};
using BrowseFailures = std::vector<BrowseFailure>;

// What a lapsed sign-in cut short. Only a batch has counts.
struct InterruptedWork {
  QString driveGuid;
  std::optional<int> done;
  std::optional<int> total;
};

// The open drive, its shown folder, the selection, and the changes that the user makes there.
// The state always has a value. It has an error beside it only while the storage waits for a new
// sign-in; other errors are in the value.
class BrowseController : public StateHolder<AsyncValue<BrowserState>> {
  Q_OBJECT

 public:
  BrowseController(Clock& clock, TsbrSessionManager& sessions, ProtocolFileRepository& repository,
                   BrowseRecentDrives& recent, const StateHolder<bool>& resumeLastPath);

  const BrowserState& value() const { return *state().value; }

  // ---- Going places. These end when the listing has ended or another has begun, and never throw.

  // At its last folder, or the nearest above that which is still there. The one that is open stays
  // as it is, unless its listing has failed: the server may be back.
  Task<> openDrive(QString driveGuid);
  Task<> enterFolder(FileEntry entry);
  // To the ancestor with that many segments.
  Task<> navigateTo(int depth);
  Task<> refresh();
  // In a new session.
  Task<> reconnect();
  // The same after a listing that the server didn't answer, but shows nothing before there is news.
  Task<> reconnectOnceBack();
  Task<> reconnectWith(BrowseSignIn signIn);
  void goHome();
  void cancelConnect();

  // `listRefresh` is the drives list's reload: it tells whether the drive can be opened now.
  Task<> driveEdited(QString driveGuid, bool rootChanged, Task<> listRefresh);
  void driveDeleted(const QString& driveGuid);
  // At sign-out: as at the start.
  void reset();

  // ---- Order, filter and selection.

  void setSort(BrowserSortField field, SortDirection direction);
  void setFilter(const QString& text);
  void selectOnly(const QString& path);
  void toggleSelect(const QString& path);
  // Adds what is visible from the last clicked entry to this one.
  void extendSelectionTo(const QString& path);
  void selectAll();  // The visible ones.
  void clearSelection();
  void deselect(const QSet<QString>& paths);
  // In the order of selecting.
  BrowseBatch selectedBatch() const;

  // ---- Changes. Each lists its target afresh, and none replaces anything.

  // One entry after the other; those that fail stay selected. Both throw what keeps them from
  // beginning, and ReauthRequiredException at any point. A name that is taken gets a number.
  Task<BrowseFailures> moveSelected(BrowseBatch batch, QString destination);
  Task<BrowseFailures> deleteSelected(BrowseBatch batch);
  // These throw as asOpError gives it; a taken name is alreadyExists.
  Task<> rename(QString driveGuid, FileEntry entry, QString newName);
  Task<> createFolder(QString driveGuid, QString parentPath, QString name);

  // What transfers have done, for the listing if it shows that folder.
  void noteUploaded(const QString& driveGuid, const QString& name, const QString& parentPath,
                    const QString& remoteId, qint64 sizeBytes);
  void showPlanning(const QString& driveGuid, const QString& folder, bool planning);
  void noteFolderCreated(const QString& driveGuid, const QString& name, const QString& parentPath);

  // Shows the failure of a command. A lapsed sign-in also leaves its InterruptedWork.
  void reportError(const std::exception_ptr& error);
  // For work that goes on by itself after a new sign-in. Nothing happens unless the drive is open.
  void reportLapsedSignIn(const QString& driveGuid, const std::exception_ptr& error);
  std::optional<InterruptedWork> takeInterruptedWork();

  // The table's, kept while the page is not shown.
  double scrollOffset = 0;

 signals:
  // The state has just got its error.
  void reauthRequired();

 private:
  using Operation = std::function<Task<>(DriveAccess drive, FileEntry entry)>;
  class Busy;

  Task<> load(QString driveGuid, QString path, bool preserveSelection);
  Task<> list(int generation, BrowserState start, Completer<> done);
  Task<> listOnce(int generation, BrowserState start);
  void toLauncher(const char* reason);
  void edit(const std::function<void(BrowserState&)>& edit);
  void publishError(const std::exception_ptr& error, BrowserState base);

  Task<BrowseFailures> apply(BrowseBatch batch, DriveAccess drive, Operation operation);
  Task<DriveAccess> holdWithFreeName(QString driveGuid, QString folder, QString name,
                                     QString except);
  bool shows(const QString& driveGuid, const QString& folder) const;
  // Takes the paths out of the listing and puts `added` in, if that folder is shown.
  void replace(const QString& driveGuid, const QString& folder, QSet<QString> paths,
               const std::optional<FileEntry>& added = std::nullopt);
  QDateTime now() const;

  const Clock& clock_;
  TsbrSessionManager& sessions_;
  ProtocolFileRepository& repository_;
  BrowseRecentDrives& recent_;
  const StateHolder<bool>& resume_last_path_;

  int load_generation_ = 0;
  bool looks_for_server_ = false;
  Completer<> load_done_;
  // Of the running listing: its entries so far, and the paths on which it may be out of date.
  FileEntries arrived_;
  QSet<QString> changed_meanwhile_;

  std::optional<QString> selection_anchor_;
  int busy_serial_ = 0;
  std::optional<InterruptedWork> batch_progress_, interrupted_work_;
};

}  // namespace ui
