// Whether the application starts, hidden, when the user logs in. The setting is a launch agent, and
// beside it the autostart entry by which this system's desktops do the same. Nothing here throws: a
// failure is logged and answered with false. The calls touch a few small files.
#pragma once

#include <QStringList>
#include <functional>

namespace ui {

// The entries that older versions put into the system's list of login items. This system has no
// such list.
struct MacLegacyLoginItem {
  std::function<bool()> pointsHere = [] { return false; };
  std::function<bool()> remove = [] { return true; };  // True when none is left.
};

class LaunchAtStartup {
 public:
  LaunchAtStartup();  // Of the running executable.
  explicit LaunchAtStartup(QString executable, MacLegacyLoginItem legacy = {});

  bool isLaunchAtStartupEnabled() const;
  // Only an installed copy can be switched on: nobody starts the services of another at log-in, and
  // without them the window is of no use.
  bool setLaunchAtStartup(bool enabled) const;

  // Switches it on at the first start of an installed copy.
  void applyLaunchAtStartupDefaultOnce() const;

 private:
  bool isInstalled() const;
  QString currentAgent() const;
  QString olderAgent() const;
  bool pointsHere(const QString& agent) const;

  QString executable_;
  MacLegacyLoginItem legacy_;
};

// An empty name stands for the executable's own.
QString macLaunchAgentLabel(const QString& executable, const QString& name);
QString macLaunchAgentPlist(const QString& executable);
QStringList macPlistProgramArguments(const QString& text);

}  // namespace ui
