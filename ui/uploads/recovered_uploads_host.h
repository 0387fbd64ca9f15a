// Tells the user, once for each batch, that files were kept in the recovery folder or were lost. It
// looks when it is made, when the window comes to the front, and whenever that folder changes: no
// event of the service tells when a drive has kept its last file, and a drive may outlast it. The
// list of uploads gets all that lies there, told or not.
#pragma once

#include <QFileSystemWatcher>

#include "ui/desktop/desktop.h"
#include "ui/shell/dialogs.h"
#include "ui/uploads/recovered_uploads.h"

namespace ui {

class LocalizationScope;

class RecoveredUploadsHost : public QObject {
 public:
  struct Needs {
    QString root;
    const LocalizationScope& l10n;
    Dialogs& dialogs;
    const Desktop& desktop;
    const StateHolder<bool>& windowActive;
    const Observable& recheck;
    const StateHolder<bool>& signedIn;
    std::function<void(const QHash<QString, QString>& copies)> showKept;  // All of them.
  };
  explicit RecoveredUploadsHost(Needs needs);

 private:
  void check();
  void watch(const QStringList& places);
  Task<> checkUntilSettled();
  Task<> checkOnce();
  void tell(const RecoveredUploads& found);
  Task<> awaitAnswer();

  const Needs needs_;
  bool running_ = false;
  bool again_ = false;
  QFileSystemWatcher watcher_;
  std::shared_ptr<AlertModel> dialog_;  // While it is open, it counts also what is kept then.
  RecoveredUploads told_;               // By the last dialog.
  bool told_was_read_ = false;          // But the folder doesn't say so yet.
};

}  // namespace ui
