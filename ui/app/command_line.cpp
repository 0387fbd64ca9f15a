#include "ui/app/command_line.h"

namespace ui {
namespace {

using enum TsLaunchMode;

constexpr struct {
  TsLaunchMode mode;
  const char* name;
  const char* option;
} kModes[] = {{normal, "normal", nullptr},
              {tray, "tray", "--tray"},
              {quitRunning, "quitRunning", "--quit"},
              {checkService, "checkService", "--checkservice"},
              {registerNoop, "registerNoop", "--register"},
              {uploadPopup, "uploadPopup", "--upload-popup"},
              {fileLockList, "fileLockList", "--filelocklist"},
              {unknown, "unknown", nullptr}};

}  // namespace

const char* nameOf(TsLaunchMode mode) { return kModes[static_cast<int>(mode)].name; }

std::optional<QString> TsLaunchIntent::fileLockPath() const {
  if (mode != fileLockList || arguments.value(1).trimmed().isEmpty()) return std::nullopt;
  return arguments[1];
}

TsLaunchIntent parseTsArgs(const QStringList& arguments) {
  if (arguments.isEmpty()) return {normal, arguments};
  for (const auto& known : kModes) {
    if (known.option && arguments[0].toLower() == known.option) return {known.mode, arguments};
  }
  return {unknown, arguments};
}

bool isKnownTsArg(const QString& argument) {
  return QStringList{"--tray",    "--quit",         "--checkservice", "--register", "--installed",
                     "--message", "--noti_message", "--filelocklist", "--tsmnt"}
      .contains(argument.toLower());
}

}  // namespace ui
