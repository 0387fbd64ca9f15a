// The one place that makes the state holders and hands each what it needs. A feature has a file
// here with one function, which makes its holders and plugs its screens into the shell.
#pragma once

#include <memory>
#include <vector>

#include "ui/desktop/desktop.h"
#include "ui/flavor/flavor.h"
#include "ui/shell/shell.h"

namespace ui {

// Only names here: whoever uses a holder includes its header.
class AgentSettingsController;
class AppProxyRoute;
class AuthApi;
class AuthController;
class Bootstrap;
class BrowseHost;
class Channels;
class Drives;
class HelperChannel;
class LocaleController;
class LocalizationScope;
class MainWindow;
class ServiceRestart;
class Theme;
class ThemeModeController;
class TrayStartWindow;
class UploadsController;
class WindowControl;
class Wizard;
struct Account;
struct AppLinks;

// What comes from outside, and a test may replace. The first three outlive the root.
struct Surroundings {
  Clock& clock;
  const Desktop& desktop;
  const StateHolder<bool>& system_is_dark;
  Flavor flavor;
};

class AppRoot {
 public:
  explicit AppRoot(Surroundings surroundings);
  ~AppRoot();  // The holders end in the reverse order of their making.

  // Hidden at first. It must end before the root.
  std::unique_ptr<MainWindow> MakeWindow();

  // Makes something that lives as long as the root.
  template <class Holder, class... Arguments>
  Holder* Make(Arguments&&... arguments) {
    const auto holder = std::make_shared<Holder>(std::forward<Arguments>(arguments)...);
    owned_.push_back(holder);
    return holder.get();
  }

  const Surroundings outside;
  Shell shell;

  // The holders that more than one feature uses. None is null once its feature has been added.
  LocaleController* locale = nullptr;
  LocalizationScope* l10n = nullptr;
  ThemeModeController* theme_mode = nullptr;
  Theme* theme = nullptr;
  Channels* channels = nullptr;
  Bootstrap* gate = nullptr;
  Value<AppProxyRoute>* proxy_route = nullptr;
  AppLinks* links = nullptr;
  WindowControl* window = nullptr;
  TrayStartWindow* tray_start = nullptr;
  HelperChannel* tray = nullptr;
  Drives* drives = nullptr;
  Account* account = nullptr;
  AuthApi* auth_api = nullptr;
  AuthController* auth = nullptr;
  AgentSettingsController* settings = nullptr;
  ServiceRestart* service_restart = nullptr;
  BrowseHost* browse = nullptr;
  PageWithBack settings_page, proxy_page;
  UploadsController* uploads = nullptr;
  Wizard* wizard = nullptr;

 private:
  std::vector<std::shared_ptr<void>> owned_;
};

// How many drives of the signed-in account are mounted.
int MountedDrives(const AppRoot& root);

// The features, in the order in which they are added.
void AddAppearance(AppRoot& root);
void AddBackend(AppRoot& root);
void AddDrives(AppRoot& root);
void AddSignIn(AppRoot& root);
void AddSettings(AppRoot& root);
void AddBrowse(AppRoot& root);
void AddAbout(AppRoot& root);
void AddUploads(AppRoot& root);
void AddWizard(AppRoot& root);

}  // namespace ui
