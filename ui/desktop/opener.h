// The file manager and the browser, as Desktop describes them.
#pragma once

#include "ui/state/task.h"

namespace ui {

Task<bool> openPath(QString path);
Task<bool> revealFile(QString path);
Task<bool> openExternalUrl(QString address);

}  // namespace ui
