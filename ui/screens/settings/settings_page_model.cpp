#include "ui/screens/settings/settings_page_model.h"

#include "ui/browse/browse_prefs.h"
#include "ui/desktop/desktop.h"
#include "ui/l10n/localization_scope.h"
#include "ui/prefs/locale_controller.h"
#include "ui/prefs/theme_mode.h"
#include "ui/screens/common/menu_entry.h"
#include "ui/settings/service_restart.h"
#include "ui/shell/unopened_place.h"
#include "ui/util/size_format.h"

namespace ui {
namespace {

constexpr char kSystemLanguage[] = "system";

QVariant Choice(const QVariant& value, const QString& label) {
  return QVariant::fromValue(MenuEntry{.label = label, .value = value});
}

QVariantList ThemeModes(const AppLocalizations& texts) {
  return {Choice(themeModeName(ThemeMode::system), texts.settingsThemeModeSystem()),
          Choice(themeModeName(ThemeMode::light), texts.themeModeLight()),
          Choice(themeModeName(ThemeMode::dark), texts.themeModeDark())};
}

QVariantList Languages(const AppLocalizations& texts) {
  QVariantList choices = {Choice(kSystemLanguage, texts.settingsLanguageSystem())};
  for (const Locale& locale : supportedLocales()) {
    choices << Choice(languageTagOf(locale), languageNameOf(locale));
  }
  return choices;
}

QVariantList Sizes(std::vector<qint64> values, qint64 current) {
  QVariantList choices;
  for (const qint64 size : optionsWith(std::move(values), current)) {
    choices << Choice(static_cast<double>(size), QString::number(size));
  }
  return choices;
}

QVariantList LogLevels() {
  QVariantList choices;
  for (const char* name : {"VERBOSE", "DEBUG", "MESSAGE", "WARNING", "ERROR", "CRITICAL"}) {
    choices << Choice(name, name);
  }
  return choices;
}

QString RestartFailureText(std::optional<KillServicesResult> result,
                           const AppLocalizations& texts) {
  if (!result) return {};
  return result == KillServicesResult::elevationDenied ? texts.settingsRestartNeedsAdmin()
                                                       : texts.settingsRestartFailed();
}

}  // namespace

std::vector<qint64> optionsWith(std::vector<qint64> values, qint64 current) {
  if (std::ranges::count(values, current) > 0) return values;
  values.push_back(current);
  std::ranges::sort(values);
  return values;
}

SettingsPageModel::SettingsPageModel(Needs needs, std::function<void()> on_back)
    : needs_(std::move(needs)),
      on_back_(std::move(on_back)),
      launch_at_startup_(needs_.read_launch_at_startup()) {
  for (const Observable* holder : std::initializer_list<const Observable*>{
           &needs_.gate, &needs_.settings, &needs_.theme_mode, &needs_.locale, &needs_.download_dir,
           &needs_.browse_resume}) {
    holder->Watch(this, &SettingsPageModel::changed);
  }
  connect(&needs_.l10n, &LocalizationScope::changed, this, &SettingsPageModel::changed);
  needs_.gate.Follow(this, [this] { Spawn(AskBackEnd()); });
  needs_.settings.Follow(this, [this] { Spawn(MeasureFreeSpace()); });
  reload();
}

SettingsPageModel::~SettingsPageModel() { Spawn(needs_.settings.flushNow()); }

SettingsView SettingsPageModel::view() const {
  const AppLocalizations& texts = needs_.l10n.texts();
  const AsyncValue<SettingsState>& state = needs_.settings.state();
  const AgentSettings agent = Shown();
  const qint64 cache_size = state.value ? agent.cacheSize : 1;
  const std::optional<Locale>& locale = needs_.locale.state();
  const bool ready = needs_.gate.state().ready();
  return {.notReady = !ready,
          .loadFailed = state.error != nullptr,
          .saveFailed = !state.error && state.value && state.value->saveError,
          .editable = ready && state.value,
          .launchAtStartup = launch_at_startup_,
          .startupFailed = startup_failed_,
          .themeMode = themeModeName(needs_.theme_mode.state()),
          .language = locale ? languageTagOf(*locale) : kSystemLanguage,
          .openExplorerLabel = needs_.is_windows ? texts.settingsOpenExplorerWindows()
                               : needs_.is_mac   ? texts.settingsOpenExplorerMac()
                                                 : texts.settingsOpenFileManager(),
          .openExplorer = agent.openExplorer,
          .popupBlocked = popup_blocked_,
          .showUploadProgress = agent.showUploadProgress,
          .driveUnlock = agent.driveUnlock,
          .downloadDir = needs_.download_dir.state(),
          .browseResume = needs_.browse_resume.state(),
          .showFilePath = agent.fbFileOpenMsg,
          .autoUpdate = agent.autoUpdate,
          .betaUpdate = agent.betaUpdate,
          .fskitManagesCache = fskit_manages_cache_,
          .cachePath = agent.cachePath,
          .cacheFree = free_space_ && !fskit_manages_cache_
                           ? texts.settingsCacheFree(formatSize(*free_space_))
                           : QString(),
          .notifySize = static_cast<double>(agent.notifyCachePathSize),
          .cacheSize = static_cast<double>(cache_size),
          .logLevel = agent.logLevel,
          .hasLogFolder = !agent.logPath.isEmpty(),
          .restartFailure = RestartFailureText(restart_failure_, texts),
          .themeModes = ThemeModes(texts),
          .languages = Languages(texts),
          .notifySizes = Sizes({0, 3, 5, 6, 7, 8, 9, 10, 15, 20}, agent.notifyCachePathSize),
          .cacheSizes = Sizes({1, 2, 3, 4, 5, 10, 20, 50, 100, 200, 500, 1000}, cache_size),
          .logLevels = LogLevels()};
}

Task<> SettingsPageModel::AskBackEnd() {
  if (needs_.is_windows || !needs_.gate.state().ready()) co_return;
  const QPointer alive(this);
  Task<bool> asking_cache = needs_.fskit_manages_cache();
  Task<bool> asking_popup = needs_.upload_popup_blocked();
  const bool manages_cache = co_await asking_cache;
  const bool blocked = co_await asking_popup;
  if (!alive) co_return;
  fskit_manages_cache_ = manages_cache;
  popup_blocked_ = blocked;
  emit changed();
}

Task<> SettingsPageModel::MeasureFreeSpace() {
  const QString path = Shown().cachePath;
  if (std::exchange(measured_path_, path) == path) co_return;
  const QPointer alive(this);
  free_space_.reset();
  emit changed();
  if (path.isEmpty()) co_return;
  const std::optional<qint64> free_space = co_await needs_.free_space(path);
  if (!alive || path != measured_path_) co_return;
  free_space_ = free_space;
  emit changed();
}

void SettingsPageModel::setLaunchAtStartup(bool on) {
  startup_failed_ = !needs_.write_launch_at_startup(on);
  launch_at_startup_ = needs_.read_launch_at_startup();
  emit changed();
}

void SettingsPageModel::setThemeMode(const QString& name) {
  if (const auto mode = decodeThemeMode(name)) needs_.theme_mode.setMode(*mode);
}

// The tray helper follows the LocaleController by itself.
void SettingsPageModel::selectLanguage(const QString& tag) {
  const std::optional<Locale> locale =
      tag == kSystemLanguage ? std::nullopt : std::optional(localeFromLanguageTag(tag));
  needs_.locale.select(locale);
  const int number = qtLanguageIdOf(locale.value_or(systemLocales().front()));
  Set(&AgentSettings::language, QString::number(number));
}

Task<> SettingsPageModel::BrowseDownloadDir() {
  const QPointer alive(this);
  const auto path = co_await needs_.desktop.chooseFolder(needs_.download_dir.state());
  if (alive && path) needs_.download_dir.set(*path);
}

void SettingsPageModel::resetDownloadDir() { needs_.download_dir.reset(); }

void SettingsPageModel::setBrowseResume(bool on) { needs_.browse_resume.set(on); }

Task<> SettingsPageModel::BrowseCachePath() {
  const QPointer alive(this);
  const QString start = Shown().cachePath;
  const auto path = co_await needs_.desktop.chooseFolder(start);
  if (alive && path && !path->isEmpty()) Set(&AgentSettings::cachePath, *path);
}

void SettingsPageModel::openLogFolder() const {
  const AppLocalizations& texts = needs_.l10n.texts();
  const QString folder = Shown().logPath;
  Spawn(tellPlaceUnlessOpened(needs_.desktop.openPath(folder), folder, texts.settingsSectionLog(),
                              needs_.dialogs, texts));
}

void SettingsPageModel::openProxy() {
  proxy_page_ = needs_.proxy_page([this] {
    proxy_page_ = Screen();
    emit pageChanged();
  });
  emit pageChanged();
}

Task<> SettingsPageModel::RestartServices() {
  const QPointer<QObject> alive(this);
  const std::function<Task<>()> save = [&settings = needs_.settings] {
    return settings.flushNow();
  };
  const auto result = co_await needs_.restart.runServiceRestartFlow(alive, save);
  if (!alive || !result) co_return;
  restart_failure_ = result == KillServicesResult::ok ? std::nullopt : result;
  emit changed();
}

}  // namespace ui
