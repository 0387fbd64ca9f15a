#include "ui/desktop/desktop.h"

#include "ui/desktop/file_chooser.h"
#include "ui/desktop/opener.h"

namespace ui {

Desktop systemDesktop() {
  return {.openPath = openPath,
          .revealFile = revealFile,
          .openExternalUrl = openExternalUrl,
          // The addresses name panes of macOS; this system has none of them.
          .openSystemSettings = [](QString) { return readyTask(false); },
          .chooseFolder = chooseFolder,
          .chooseFile = chooseFile,
          .chooseFiles = chooseFiles,
          .chooseSavePath = chooseSavePath};
}

}  // namespace ui
