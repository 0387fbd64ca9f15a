#pragma once

#include <QObject>
#include <QStringList>

#include "ui/browse/browse_controller.h"
#include "ui/browse/flow.h"

namespace ui {

class Browser;
class Dialogs;
class LocalizationScope;
class Notices;
struct Desktop;

struct BrowseLockTarget {
  QString fileId;
  QString name;
  QString serverPath;
};

// What toolbar, menu, keys and drops start: each asks what it needs, acts on the folder and the
// entries that were shown when it began, and tells what failed, also when the page has been left.
// None throws. It ends with its Browser (flow.h).
class BrowseCommands : public QObject {
 public:
  BrowseCommands(Browser& browser, Dialogs& dialogs, Notices& notices, const Desktop& desktop,
                 const LocalizationScope& l10n)
      : browser_(browser), dialogs_(dialogs), notices_(notices), desktop_(desktop), l10n_(l10n) {}

  Task<> runDelete();
  Task<> runMove();
  // For a drop: leaves the locked entries where they are.
  Task<> runMoveToUnlocked(QString destination);
  Task<> runRename();
  Task<> runNewFolder();
  // The listing, the locks and the panel.
  Task<> runRefresh();

  Task<> runDownload(QString driveLabel);
  Task<> runUploadFiles(QString driveLabel);
  Task<> runUploadFolder(QString driveLabel);
  Task<> runUploadPaths(QString driveLabel, QStringList paths);

  // The selected files.
  std::vector<BrowseLockTarget> lockTargets() const;
  Task<> runLock(std::vector<BrowseLockTarget> targets);
  Task<> runUnlock(std::vector<BrowseLockTarget> targets);
  Task<> runForceUnlock(std::vector<BrowseLockTarget> targets);

 private:
  enum class LockOp { lock, unlock, forceUnlock };

  // Shows the failures of `work`, or what it throws.
  Task<> report(BrowseBatch batch, Task<BrowseFailures> work);
  // Or tells that some are locked. For after the question: a colleague may lock a file meanwhile.
  Task<bool> mayChange(BrowseBatch batch);
  Task<> promptName(QString title, QString confirmLabel, std::optional<FileEntry> renamed);
  Task<> renameUnlocked(BrowseBatch place, FileEntry entry, QString name);
  Task<Thrown> capture(Task<> operation);
  // `place` has no entries.
  Task<BrowseFailures> upload(BrowseBatch place, QString driveLabel, QStringList paths);
  Task<> apply(std::vector<BrowseLockTarget> targets, LockOp op);
  // Who else has locked one of the drive's files by now; empty when nobody has, or none can tell.
  Task<QString> lockedBy(QString driveGuid, QStringList serverPaths);
  BrowseBatch shownFolder() const;

  Browser& browser_;
  Dialogs& dialogs_;
  Notices& notices_;
  const Desktop& desktop_;
  const LocalizationScope& l10n_;
};

}  // namespace ui
