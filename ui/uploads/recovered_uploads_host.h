// Tells the user, once for each batch, that files were kept in the recovery folder or were lost. It
// looks when it is made, when the window comes to the front, whenever a drive comes or goes, and
// when the folder changes: a drive may outlast the service that would tell of it.
#pragma once

#include <QFileSystemWatcher>

#include "ui/desktop/desktop.h"
#include "ui/ffi/fs_channel.h"
#include "ui/shell/dialogs.h"
#include "ui/state/clock.h"

namespace ui {

class LocalizationScope;

class RecoveredUploadsHost : public QObject {
 public:
  struct Needs {
    QString root;
    Clock& clock;
    const LocalizationScope& l10n;
    Dialogs& dialogs;
    const Desktop& desktop;
    FsChannel& service;
    const StateHolder<bool>& window_active;
    const Observable& recheck;
    const StateHolder<bool>& signed_in;
  };
  explicit RecoveredUploadsHost(Needs needs);

 private:
  void Check();
  void CheckTwice();
  void Watch(const QStringList& folders);
  Task<> CheckUntilSettled();
  Task<> CheckOnce();

  const Needs needs_;
  bool running_ = false;
  bool again_ = false;
  Timer second_look_;
  QFileSystemWatcher watcher_;
};

}  // namespace ui
