#include "ui/screens/settings/settings_page_model.h"

#include "common/aerror.h"
#include "common/control/agent_codes.h"
#include "ui/browse/browse_errors.h"
#include "ui/browse/browse_prefs.h"
#include "ui/desktop/desktop.h"
#include "ui/l10n/localization_scope.h"
#include "ui/prefs/locale_controller.h"
#include "ui/prefs/theme_mode.h"
#include "ui/screens/common/menu_entry.h"
#include "ui/settings/service_restart.h"
#include "ui/settings/settings_repository.h"
#include "ui/shell/unopened_place.h"
#include "ui/util/size_format.h"

namespace ui {
namespace {

constexpr char kSystemLanguage[] = "system";

QVariant choice(const QVariant& value, const QString& label) {
  return QVariant::fromValue(MenuEntry{.label = label, .value = value});
}

QVariantList themeModes(const AppLocalizations& texts) {
  return {choice(themeModeName(ThemeMode::system), texts.settingsThemeModeSystem()),
          choice(themeModeName(ThemeMode::light), texts.themeModeLight()),
          choice(themeModeName(ThemeMode::dark), texts.themeModeDark())};
}

QVariantList languages(const AppLocalizations& texts) {
  QVariantList choices = {choice(kSystemLanguage, texts.settingsLanguageSystem())};
  for (const Locale& locale : supportedLocales()) {
    choices << choice(languageTagOf(locale), languageNameOf(locale));
  }
  return choices;
}

QVariantList sizes(std::vector<qint64> values, qint64 current) {
  QVariantList choices;
  for (const qint64 size : optionsWith(std::move(values), current)) {
    choices << choice(static_cast<double>(size), QString::number(size));
  }
  return choices;
}

QVariantList logLevels() {
  QVariantList choices;
  for (const char* name : {"VERBOSE", "DEBUG", "MESSAGE", "WARNING", "ERROR", "CRITICAL"}) {
    choices << choice(name, name);
  }
  return choices;
}

QString restartFailureText(std::optional<KillServicesResult> result,
                           const AppLocalizations& texts) {
  if (!result) return {};
  return result == KillServicesResult::elevationDenied ? texts.settingsRestartNeedsAdmin()
                                                       : texts.settingsRestartFailed();
}

// The agent refuses nothing else that this page can send.
QString saveFailureText(const std::exception_ptr& error, const AppLocalizations& texts) {
  const auto refusal = errorAs<SettingsIpcException>(error);
  if (refusal && refusal->code == AERROR::ACCESS_DENIED) {
    return texts.settingsCachePath() + ": " + texts.uploadsReasonAccessDenied();
  }
  return refusal && refusal->code == agent_code::kBadRequest ? texts.settingsCacheRefused()
                                                             : texts.settingsSaveFailed();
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
      launch_at_startup_(needs_.readLaunchAtStartup()) {
  for (const Observable* holder : std::initializer_list<const Observable*>{
           &needs_.gate, &needs_.settings, &needs_.themeMode, &needs_.locale, &needs_.downloadDir,
           &needs_.browseResume}) {
    holder->watch(this, &SettingsPageModel::changed);
  }
  connect(&needs_.l10n, &LocalizationScope::changed, this, &SettingsPageModel::changed);
  needs_.gate.follow(this, [this] { spawn(askBackEnd()); });
  needs_.settings.follow(this, [this] { spawn(measureFreeSpace()); });
  reload();
}

SettingsPageModel::~SettingsPageModel() { spawn(needs_.settings.flushNow()); }

SettingsView SettingsPageModel::view() const {
  const AppLocalizations& texts = needs_.l10n.texts();
  const AsyncValue<SettingsState>& state = needs_.settings.state();
  const AgentSettings agent = shown();
  const qint64 cache_size = state.value ? agent.cacheSize : 1;
  const std::optional<Locale>& locale = needs_.locale.state();
  const bool ready = needs_.gate.state().ready();
  return {.notReady = !ready,
          .loadFailed = state.error != nullptr,
          .saveFailure = !state.error && state.value && state.value->saveError
                             ? saveFailureText(state.value->saveError, texts)
                             : QString(),
          .editable = ready && state.value,
          .launchAtStartup = launch_at_startup_,
          .startupFailed = startup_failed_,
          .themeMode = themeModeName(needs_.themeMode.state()),
          .language = locale ? languageTagOf(*locale) : kSystemLanguage,
          .openExplorerLabel = needs_.isWindows ? texts.settingsOpenExplorerWindows()
                               : needs_.isMac   ? texts.settingsOpenExplorerMac()
                                                : texts.settingsOpenFileManager(),
          .openExplorer = agent.openExplorer,
          .popupBlocked = popup_blocked_,
          .showUploadProgress = agent.showUploadProgress,
          .driveUnlock = agent.driveUnlock,
          .downloadDir = needs_.downloadDir.state(),
          .browseResume = needs_.browseResume.state(),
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
          .restartFailure = restartFailureText(restart_failure_, texts),
          .themeModes = themeModes(texts),
          .languages = languages(texts),
          .notifySizes = sizes({0, 3, 5, 6, 7, 8, 9, 10, 15, 20}, agent.notifyCachePathSize),
          .cacheSizes = sizes({1, 2, 3, 4, 5, 10, 20, 50, 100, 200, 500, 1000}, cache_size),
          .logLevels = logLevels()};
}

Task<> SettingsPageModel::askBackEnd() {
  if (needs_.isWindows || !needs_.gate.state().ready()) co_return;
  const QPointer alive(this);
  Task<bool> asking_cache = needs_.fskitManagesCache();
  Task<bool> asking_popup = needs_.uploadPopupBlocked();
  const bool manages_cache = co_await asking_cache;
  const bool blocked = co_await asking_popup;
  if (!alive) co_return;
  fskit_manages_cache_ = manages_cache;
  popup_blocked_ = blocked;
  emit changed();
}

Task<> SettingsPageModel::measureFreeSpace() {
  const QString path = shown().cachePath;
  if (std::exchange(measured_path_, path) == path) co_return;
  const QPointer alive(this);
  free_space_.reset();
  emit changed();
  if (path.isEmpty()) co_return;
  const std::optional<qint64> free_space = co_await needs_.freeSpace(path);
  if (!alive || path != measured_path_) co_return;
  free_space_ = free_space;
  emit changed();
}

void SettingsPageModel::setLaunchAtStartup(bool on) {
  startup_failed_ = !needs_.writeLaunchAtStartup(on);
  launch_at_startup_ = needs_.readLaunchAtStartup();
  emit changed();
}

void SettingsPageModel::setThemeMode(const QString& name) {
  if (const auto mode = decodeThemeMode(name)) needs_.themeMode.setMode(*mode);
}

// The tray helper follows the LocaleController by itself.
void SettingsPageModel::selectLanguage(const QString& tag) {
  const std::optional<Locale> locale =
      tag == kSystemLanguage ? std::nullopt : std::optional(localeFromLanguageTag(tag));
  needs_.locale.select(locale);
  const int number = qtLanguageIdOf(locale.value_or(systemLocales().front()));
  set(&AgentSettings::language, QString::number(number));
}

Task<> SettingsPageModel::browseDownloadDirFlow() {
  const QPointer alive(this);
  const auto path = co_await needs_.desktop.chooseFolder(needs_.downloadDir.state());
  if (alive && path) needs_.downloadDir.set(*path);
}

void SettingsPageModel::resetDownloadDir() { needs_.downloadDir.reset(); }

void SettingsPageModel::setBrowseResume(bool on) { needs_.browseResume.set(on); }

Task<> SettingsPageModel::browseCachePathFlow() {
  const QPointer alive(this);
  const QString start = shown().cachePath;
  const auto path = co_await needs_.desktop.chooseFolder(start);
  if (alive && path && !path->isEmpty()) set(&AgentSettings::cachePath, *path);
}

void SettingsPageModel::openLogFolder() const {
  const AppLocalizations& texts = needs_.l10n.texts();
  const QString folder = shown().logPath;
  spawn(tellPlaceUnlessOpened(needs_.desktop.openPath(folder), folder, texts.settingsSectionLog(),
                              needs_.dialogs, texts));
}

void SettingsPageModel::openProxy() {
  proxy_page_ = needs_.proxyPage([this] {
    proxy_page_ = Screen();
    emit pageChanged();
  });
  emit pageChanged();
}

Task<> SettingsPageModel::restartServicesFlow() {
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
