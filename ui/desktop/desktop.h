// What the interface asks of the user's desktop. None of it holds up the event loop, and none of it
// throws: a failure is logged and answered with false. Tests put their own functions in
// (tests/fake_desktop.h).
#pragma once

#include <QStringList>
#include <functional>
#include <optional>

#include "ui/state/task.h"

namespace ui {

struct Desktop {
  // Opens a folder in the file manager, or a file in its program.
  std::function<Task<bool>(QString path)> openPath;
  // Shows a file in its folder. For a folder, or a file that is gone, opens the parent folder.
  std::function<Task<bool>(QString path)> revealFile;
  // Opens an http or https address in the browser. Any other is refused: it may be a server's.
  std::function<Task<bool>(QString address)> openExternalUrl;
  // Opens a pane of the system's settings by its address.
  std::function<Task<bool>(QString address)> openSystemSettings;

  // The choosers are modal over the window. Nothing, or no files, when the user cancels. `start` is
  // a folder, or empty; `suggested` is a file name or a whole path.
  std::function<Task<std::optional<QString>>(QString start)> chooseFolder;
  std::function<Task<std::optional<QString>>(QString start)> chooseFile;
  std::function<Task<QStringList>(QString start)> chooseFiles;
  std::function<Task<std::optional<QString>>(QString suggested)> chooseSavePath;
};

// Whether openExternalUrl would take it.
bool isWebAddress(const QString& address);

// The real ones. The choosers need a QApplication.
Desktop systemDesktop();

}  // namespace ui
