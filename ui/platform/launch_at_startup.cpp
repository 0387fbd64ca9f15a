#include "ui/platform/launch_at_startup.h"

#include <unistd.h>

#include <QRegularExpression>
#include <system_error>

#include "common/files.h"
#include "common/path.h"
#include "common/places.h"
#include "platform/process.h"
#include "ui/log/ts_log.h"
#include "ui/prefs/ui_prefs.h"

namespace ui {
namespace {

constexpr char kProduct[] = "Tessara3";
constexpr char kDefaultApplied[] = "ui.launchAtStartupDefaultApplied";

QString home() { return QString::fromStdString(GetHomePath()); }

QString agentFile(const QString& label) {
  return home() + "/Library/LaunchAgents/" + label + ".plist";
}

QString autostartFile() {
  const QString chosen = qEnvironmentVariable("XDG_CONFIG_HOME");
  return (chosen.startsWith('/') ? chosen : home() + "/.config") + "/autostart/" +
         macLaunchAgentLabel({}, kProduct) + ".desktop";
}

// The desktop's own list of such programs removes the entry, or marks it so.
bool desktopStartsIt() {
  static const QRegularExpression off(
      R"(^\s*(Hidden\s*=\s*true|X-GNOME-Autostart-enabled\s*=\s*false)\s*$)",
      QRegularExpression::MultilineOption);
  const std::optional<std::string> entry = ReadWholeFile(autostartFile().toStdString());
  return entry && !QString::fromStdString(*entry).contains(off);
}

// A value is unescaped once as a text, and the Exec line then once more as a command.
QString autostartEntry(const QString& executable) {
  const auto as_value = [](QString text) {
    return text.replace('\\', "\\\\").replace('\n', "\\n");
  };
  const QString quoted =
      QString(executable).replace(QRegularExpression(R"((["`$\\]))"), R"(\\1)").replace('%', "%%");
  return "[Desktop Entry]\nType=Application\nName=Tessara\nTryExec=" + as_value(executable) +
         "\nExec=\"" + as_value(quoted) + "\" --tray\n";
}

QString xmlString(QString text) {
  return "<string>" + text.replace('&', "&amp;").replace('<', "&lt;").replace('>', "&gt;") +
         "</string>";
}

[[noreturn]] void throwErrno(const std::string& path) {
  throw std::system_error(errno, std::generic_category(), path);
}

void write(const QString& file, const QString& text) {
  const std::string path = file.toStdString();
  if (!CreateDirectoryRecursively(ParentPath(path)) ||
      !ReplaceFile(path, text.toStdString(), 0644, Durability::kSurvivesProcess)) {
    throwErrno(path);
  }
}

void remove(const QString& file) {
  const std::string path = file.toStdString();
  if (unlink(path.c_str()) != 0 && errno != ENOENT) throwErrno(path);
}

}  // namespace

LaunchAtStartup::LaunchAtStartup()
    : LaunchAtStartup(QString::fromStdString(platform::ExecutablePath())) {}

LaunchAtStartup::LaunchAtStartup(QString executable, MacLegacyLoginItem legacy)
    : executable_(std::move(executable)), legacy_(std::move(legacy)) {}

QString LaunchAtStartup::currentAgent() const {
  return agentFile(macLaunchAgentLabel(executable_, kProduct));
}

QString LaunchAtStartup::olderAgent() const {
  return agentFile(macLaunchAgentLabel(executable_, {}));
}

bool LaunchAtStartup::pointsHere(const QString& agent) const {
  const std::string path = agent.toStdString();
  const std::optional<std::string> text = ReadWholeFile(path);
  if (!text && errno != ENOENT) throwErrno(path);
  return text && macPlistProgramArguments(QString::fromStdString(*text)).value(0) == executable_;
}

bool LaunchAtStartup::isLaunchAtStartupEnabled() const {
  try {
    if (pointsHere(currentAgent())) return desktopStartsIt();
    return pointsHere(olderAgent()) || legacy_.pointsHere();
  } catch (const std::exception& error) {
    TsLog::w("app", "시작 프로그램 상태를 읽지 못했다", error);
    return false;
  }
}

bool LaunchAtStartup::isInstalled() const { return executable_.startsWith("/Applications/"); }

bool LaunchAtStartup::setLaunchAtStartup(bool enabled) const {
  if (enabled && !isInstalled()) {
    TsLog::w("app", "시작 프로그램: 설치된 앱이 아니라서 켤 수 없다");
    return false;
  }
  try {
    if (olderAgent() != currentAgent() && pointsHere(olderAgent())) remove(olderAgent());
    // The launch agent is what the setting is read from, so it changes last.
    if (enabled) {
      write(autostartFile(), autostartEntry(executable_));
      write(currentAgent(), macLaunchAgentPlist(executable_));
    } else {
      remove(autostartFile());
      remove(currentAgent());
    }
    const bool removed = legacy_.remove();
    if (!removed) TsLog::w("app", "시작 프로그램: 옛 로그인 항목을 지우지 못했다");
    const bool ok = enabled || removed;
    TsLog::m(
        "app",
        QString("시작 프로그램: %1 (ok=%2)").arg(enabled ? "등록" : "해제", ok ? "true" : "false"));
    return ok;
  } catch (const std::exception& error) {
    TsLog::w("app", "시작 프로그램을 바꾸지 못했다", error);
    return false;
  }
}

void LaunchAtStartup::applyLaunchAtStartupDefaultOnce() const {
  try {
    if (!isInstalled() || readUiPref(kDefaultApplied)) return;
    if (!setLaunchAtStartup(true)) {
      return TsLog::w("app",
                      "시작 프로그램: 첫 실행 기본값을 켜지 못했다 — 다음 실행에 다시 시도한다 "
                      "(tessara3#1067)");
    }
    writeUiPref(kDefaultApplied, "1");
    TsLog::m("app", "시작 프로그램: 첫 실행 — 로그인 시 실행을 켰다 (tessara3#1067)");
  } catch (...) {
    TsLog::w("app", "시작 프로그램: 첫 실행 기본값을 적용하지 못했다", std::current_exception());
  }
}

QString macLaunchAgentLabel(const QString& executable, const QString& name) {
  QString own = executable.section(QRegularExpression(R"([/\\])"), -1);
  if (const int dot = own.lastIndexOf('.'); dot > 0) own.truncate(dot);
  return "com.orvel." + (name.isEmpty() ? own : name) + ".launchatlogin";
}

QString macLaunchAgentPlist(const QString& executable) {
  return QString(R"(<?xml version="1.0" encoding="UTF-8"?>)"
                 "\n"
                 R"(<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" )"
                 R"("http://www.apple.com/DTDs/PropertyList-1.0.dtd">)"
                 "\n<plist version=\"1.0\">\n<dict>\n"
                 "\t<key>Label</key>\n\t%1\n"
                 "\t<key>ProgramArguments</key>\n\t<array>\n\t\t%2\n\t\t%3\n\t</array>\n"
                 "\t<key>RunAtLoad</key>\n\t<true/>\n"
                 "</dict>\n</plist>\n")
      .arg(xmlString(macLaunchAgentLabel(executable, kProduct)), xmlString(executable),
           xmlString("--tray"));
}

QStringList macPlistProgramArguments(const QString& text) {
  const QRegularExpression array(R"((?s)<key>ProgramArguments</key>\s*<array>(.*?)</array>)");
  const QRegularExpression string("(?s)<string>(.*?)</string>");
  QStringList arguments;
  for (auto found = string.globalMatch(array.match(text).captured(1)); found.hasNext();) {
    arguments
        << found.next().captured(1).replace("&lt;", "<").replace("&gt;", ">").replace("&amp;", "&");
  }
  return arguments;
}

}  // namespace ui
