// The file choosers, as Desktop describes them.
#pragma once

#include <QStringList>
#include <optional>

#include "ui/state/task.h"

namespace ui {

Task<std::optional<QString>> chooseFolder(QString start);
Task<std::optional<QString>> chooseFile(QString start);
Task<QStringList> chooseFiles(QString start);
Task<std::optional<QString>> chooseSavePath(QString suggested);

}  // namespace ui
