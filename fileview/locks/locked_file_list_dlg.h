#pragma once

#include <QDialog>
#include <QPointer>
#include <memory>
#include <string>

#include "fileview/locks/locked_context.h"
#include "platform/export.h"

class Workers;

// A drive's locked files as they are when the window opens, with a menu to unlock them. The caller
// shows it.
class TS_VISIBLE LockedFileListDlg : public QDialog {
  Q_OBJECT

 public:
  enum Command : int { kRefresh = 0, kLock = 1, kUnlock = 2, kForceUnlock = 3 };

  // Tells in a box why the command failed for the file `text`, and returns 0; 1 for no command.
  static int MessageFromCommand(int command, std::string text, int code, QWidget* parent);

  // The context must outlive it; its end waits for a call of the context that is running.
  LockedFileListDlg(ILockedContext* context, QWidget* parent);
  // Calls the context on the caller's `workers`, and may go before that has answered.
  LockedFileListDlg(std::shared_ptr<ILockedContext> context, Workers* workers, QWidget* parent);
  ~LockedFileListDlg() override;

 private slots:
  void customMenuRequested(QPoint pos);

 private:
  struct Private;
  struct Source;

  void InitTable();
  static void GetLockedFilesList(const QPointer<LockedFileListDlg>& self, Source& source);
  void Unlock(const QStringList& paths, bool force);

  const std::unique_ptr<Private> d_;
};
