#pragma once

#include <QDialog>
#include <memory>
#include <string>

#include "fileview/locks/locked_context.h"
#include "platform/export.h"

// A drive's locked files as they are when the window opens, with a menu to unlock them. The caller
// shows it. The context must outlive it; its end waits for a call of the context that is running.
class TS_VISIBLE LockedFileListDlg : public QDialog {
  Q_OBJECT

 public:
  enum Command : int { kRefresh = 0, kLock = 1, kUnlock = 2, kForceUnlock = 3 };

  // Tells in a box why the command failed for the file `text`, and returns 0; 1 for no command.
  static int MessageFromCommand(int command, std::string text, int code, QWidget* parent);

  LockedFileListDlg(ILockedContext* context, QWidget* parent);
  ~LockedFileListDlg() override;

 protected:
  bool event(QEvent* event) override;

 private slots:
  void customMenuRequested(QPoint pos);

 private:
  struct Private;

  void InitTable();
  void GetLockedFilesList();
  void Unlock(const QStringList& paths, bool force);

  const std::unique_ptr<Private> d_;
};
