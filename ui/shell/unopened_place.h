// Where no program opens a folder, a file or an address, the user is told where it is.
#pragma once

#include "ui/state/task.h"

namespace ui {

class AppLocalizations;
class Dialogs;

// `opening` is a call of Desktop for `place`.
Task<> tellPlaceUnlessOpened(Task<bool> opening, QString place, QString title, Dialogs& dialogs,
                             const AppLocalizations& texts);

}  // namespace ui
