#include "widgets/ovui.h"

#include <QApplication>
#include <QFile>
#include <QOperatingSystemVersion>
#include <QPalette>
#include <algorithm>
#include <atomic>
#include <string>
#include <unordered_map>

#include "common/log.h"
#include "platform/appearance.h"
#include "widgets/frame/flat_ui.h"
#include "widgets/meta_types.h"
#include "widgets/pages/dynamic_help.h"

namespace {

std::atomic<bool> appearance_known = false;
std::atomic<bool> appearance_dark = false;

std::unordered_map<std::string, std::string>& Fragments() {
  static std::unordered_map<std::string, std::string> fragments;
  return fragments;
}

void ApplyFragments() {
  std::string sheet;
  for (const auto& [name, text] : Fragments()) sheet += text + "\n";
  qApp->setStyleSheet(QString::fromStdString(sheet));
}

// The sheets leave the colours of ordinary controls to the system, and not every desktop tells Qt
// that it is dark.
void DarkenPalette() {
  if (QApplication::palette().window().color().lightness() < 128) return;
  QPalette palette(QColor("#4a4a4a"), QColor("#323232"));
  palette.setColor(QPalette::Base, QColor("#1e1e1e"));
  palette.setColor(QPalette::AlternateBase, QColor("#292929"));
  palette.setColor(QPalette::Highlight, QColor("#4487f2"));
  palette.setColor(QPalette::HighlightedText, Qt::white);
  palette.setColor(QPalette::Link, QColor("#85d0f0"));
  palette.setColor(QPalette::PlaceholderText, QColor("#9c9c9c"));
  for (auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText})
    palette.setColor(QPalette::Disabled, role, QColor("#858585"));
  QApplication::setPalette(palette);
}

}  // namespace

bool IsDarkMode() {
  if (appearance_known) return appearance_dark;
  const std::optional<bool> dark = platform::AskDarkAppearance();
  if (!dark) return false;
  qDebug(*dark ? "Dark Mode" : "Light Mode");
  appearance_dark = *dark;
  appearance_known = true;
  return *dark;
}

bool InitUI() {
  RegisterMetaTypes();
  const bool dark = IsDarkMode();
  QFile file(dark ? ":/ovui/ovui_dark.qss" : ":/ovui/ovui.qss");
  if (!file.open(QFile::ReadOnly)) return false;
  const QString sheet = QString::fromLatin1(file.readAll());
  if (dark) DarkenPalette();
  qApp->setStyleSheet(sheet);
  Fragments()["main"] = sheet.toStdString();
  return true;
}

bool AddStyleSheet(const char* name, const char* sheet) {
  Fragments()[name] = sheet;
  ApplyFragments();
  return true;
}

void RemoveStyleSheet(const char* name) {
  if (Fragments().erase(name)) ApplyFragments();
}

ILog* OVUI_BindLogger(ILog* log) {
  if (!BindModuleLogger(log)) UnbindModuleLogger();
  return log;
}

void OVUI_UnbindLogger() { UnbindModuleLogger(); }

bool InitHelp(TSCore* core, FlatUI* ui) {
  return Singleton<DynamicHelp>::Instance().Init(core, ui);
}

long GetPatchVersion() {
  // -1 where the system has no such number, as on Linux.
  return std::max(QOperatingSystemVersion::current().microVersion(), 0);
}
