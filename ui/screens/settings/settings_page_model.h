// The settings page. Every control writes at once; the page reads anew when it opens.
#pragma once

#include <QSysInfo>

#include "ui/platform/service_control.h"
#include "ui/settings/agent_settings_controller.h"
#include "ui/shell/screen.h"
#include "ui/state/view.h"

namespace ui {

class BrowseDownloadDirController;
class BrowseResumeLastPathController;
class Dialogs;
class LocaleController;
class LocalizationScope;
class ServiceRestart;
class ThemeModeController;
struct Desktop;

// `values`, and in its place among them a `current` that was set elsewhere.
std::vector<qint64> optionsWith(std::vector<qint64> values, qint64 current);

struct SettingsView {
  Q_GADGET

 public:
  TS_FIELD(bool, notReady)
  TS_FIELD(bool, loadFailed)
  TS_FIELD(QString, saveFailure)
  TS_FIELD(bool, editable)  // Of the agent's settings.
  TS_FIELD(bool, launchAtStartup)
  TS_FIELD(bool, startupFailed)
  TS_FIELD(QString, themeMode)
  TS_FIELD(QString, language)
  TS_FIELD(QString, openExplorerLabel)
  TS_FIELD(bool, openExplorer)
  TS_FIELD(bool, popupBlocked)
  TS_FIELD(bool, showUploadProgress)
  TS_FIELD(bool, driveUnlock)
  TS_FIELD(QString, downloadDir)
  TS_FIELD(bool, browseResume)
  TS_FIELD(bool, showFilePath)
  TS_FIELD(bool, autoUpdate)
  TS_FIELD(bool, betaUpdate)
  TS_FIELD(bool, fskitManagesCache)
  TS_FIELD(QString, cachePath)
  TS_FIELD(QString, cacheFree)  // Empty while unknown.
  TS_FIELD(double, notifySize)
  TS_FIELD(double, cacheSize)
  TS_FIELD(QString, logLevel)
  TS_FIELD(bool, hasLogFolder)
  TS_FIELD(QString, restartFailure)
  // The choices of the drop-downs, as MenuEntry.
  TS_FIELD(QVariantList, themeModes)
  TS_FIELD(QVariantList, languages)
  TS_FIELD(QVariantList, notifySizes)
  TS_FIELD(QVariantList, cacheSizes)
  TS_FIELD(QVariantList, logLevels)
};

class SettingsPageModel : public QObject {
  Q_OBJECT
  Q_PROPERTY(ui::SettingsView view READ view NOTIFY changed)
  Q_PROPERTY(QString product READ product CONSTANT)
  Q_PROPERTY(bool hasBack READ hasBack CONSTANT)
  Q_PROPERTY(bool showsProxy READ showsProxy NOTIFY pageChanged)
  Q_PROPERTY(ui::Screen proxyPage READ proxyPage NOTIFY pageChanged)

 public:
  struct Needs {
    const LocalizationScope& l10n;
    const Desktop& desktop;
    Dialogs& dialogs;
    QString product;
    const StateHolder<BootstrapState>& gate;
    AgentSettingsController& settings;
    ThemeModeController& themeMode;
    LocaleController& locale;
    BrowseDownloadDirController& downloadDir;
    BrowseResumeLastPathController& browseResume;
    ServiceRestart& restart;
    PageWithBack proxyPage;
    std::function<bool()> readLaunchAtStartup;
    std::function<bool(bool on)> writeLaunchAtStartup;  // Whether it worked.
    std::function<Task<std::optional<qint64>>(QString path)> freeSpace;
    // Asked once the gate is ready.
    std::function<Task<bool>()> fskitManagesCache;
    std::function<Task<bool>()> uploadPopupBlocked;
    bool isWindows = false;
    bool isMac = QSysInfo::kernelType() == "darwin";
  };

  // Without `on_back` the page has no back arrow.
  SettingsPageModel(Needs needs, std::function<void()> on_back);
  ~SettingsPageModel() override;

  SettingsView view() const;
  QString product() const { return needs_.product; }
  bool hasBack() const { return on_back_ != nullptr; }
  bool showsProxy() const { return !proxy_page_.qml.isEmpty(); }
  Screen proxyPage() const { return proxy_page_; }

  Q_INVOKABLE void back() const { on_back_(); }
  Q_INVOKABLE void reload() { spawn(needs_.settings.reload()); }
  Q_INVOKABLE void setLaunchAtStartup(bool on);
  Q_INVOKABLE void setThemeMode(const QString& name);
  Q_INVOKABLE void selectLanguage(const QString& tag);
  Q_INVOKABLE void setOpenExplorer(bool on) { set(&AgentSettings::openExplorer, on); }
  Q_INVOKABLE void setShowUploadProgress(bool on) { set(&AgentSettings::showUploadProgress, on); }
  Q_INVOKABLE void setDriveUnlock(bool on) { set(&AgentSettings::driveUnlock, on); }
  Q_INVOKABLE void browseDownloadDir() { spawn(browseDownloadDirFlow()); }
  Q_INVOKABLE void resetDownloadDir();
  Q_INVOKABLE void setBrowseResume(bool on);
  Q_INVOKABLE void setShowFilePath(bool on) { set(&AgentSettings::fbFileOpenMsg, on); }
  Q_INVOKABLE void setAutoUpdate(bool on) { set(&AgentSettings::autoUpdate, on); }
  Q_INVOKABLE void setBetaUpdate(bool on) { set(&AgentSettings::betaUpdate, on); }
  Q_INVOKABLE void browseCachePath() { spawn(browseCachePathFlow()); }
  Q_INVOKABLE void setNotifySize(qint64 size) { set(&AgentSettings::notifyCachePathSize, size); }
  Q_INVOKABLE void setCacheSize(qint64 size) { set(&AgentSettings::cacheSize, size); }
  Q_INVOKABLE void setLogLevel(const QString& name) { set(&AgentSettings::logLevel, name); }
  Q_INVOKABLE void openLogFolder() const;
  Q_INVOKABLE void openProxy();
  Q_INVOKABLE void restartServices() { spawn(restartServicesFlow()); }

 signals:
  void changed();
  void pageChanged();

 private:
  template <class T>
  void set(T AgentSettings::*field, const T& value) {
    needs_.settings.edit([&](AgentSettings& settings) { settings.*field = value; });
  }
  AgentSettings shown() const { return needs_.settings.settings().value_or(AgentSettings()); }
  Task<> askBackEnd();
  Task<> measureFreeSpace();
  Task<> browseCachePathFlow();
  Task<> browseDownloadDirFlow();
  Task<> restartServicesFlow();

  const Needs needs_;
  const std::function<void()> on_back_;
  Screen proxy_page_;
  bool launch_at_startup_;
  bool startup_failed_ = false;
  bool fskit_manages_cache_ = false;
  bool popup_blocked_ = false;
  QString measured_path_;
  std::optional<qint64> free_space_;
  std::optional<KillServicesResult> restart_failure_;
};

}  // namespace ui

Q_DECLARE_METATYPE(ui::SettingsView)
