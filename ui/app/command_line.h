#pragma once

#include <QStringList>
#include <optional>

namespace ui {

enum class TsLaunchMode {
  normal,
  tray,  // The window starts hidden.
  quitRunning,
  checkService,
  registerNoop,
  uploadPopup,
  fileLockList,
  unknown,
};

const char* nameOf(TsLaunchMode mode);

struct TsLaunchIntent {
  // The second argument of a file-lock list, unless that is blank.
  std::optional<QString> fileLockPath() const;

  TsLaunchMode mode;
  QStringList arguments;
};

// Only the first argument decides, in any capitals. The program's own name is not among them.
TsLaunchIntent parseTsArgs(const QStringList& arguments);

// Also true for the options of other versions, which do nothing here.
bool isKnownTsArg(const QString& argument);

}  // namespace ui
