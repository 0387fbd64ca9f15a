#include "ui/log/log_path.h"

#include "common/places.h"

namespace ui {
namespace {

std::optional<QString> inLogFolder(const QString& name) {
  const auto folder = tsLogFolder();
  return folder ? std::optional(*folder + "/" + name) : std::nullopt;
}

}  // namespace

std::optional<QString> tsLogFolder() {
  const QString home = QString::fromStdString(GetHomePath());
  return home.isEmpty() ? std::nullopt : std::optional(home + "/Library/Logs/Tessara3/ts3log");
}

std::optional<QString> tsLogFile() {
  const QString user = qEnvironmentVariable("USER").trimmed();
  return inLogFolder("Tessara_" + (user.isEmpty() ? "unknown" : user) + ".log");
}

std::optional<QString> ts3svcLogFile(const QString& drive_name) {
  return inLogFolder("ts3svc_" + drive_name + ".log");
}

std::optional<QString> uploadPopupLogFile(const std::optional<QString>& main_file) {
  if (!main_file) return std::nullopt;
  const QString ending = main_file->endsWith(".log") ? ".log" : "";
  return main_file->chopped(ending.size()) + "_popup" + ending;
}

}  // namespace ui
