// A feature has a file here with one function, which makes its holders and plugs its screens into
// the shell. It is handed the features that it needs, and gives what others need of it.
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
class ServiceRestart;
class SettingsRepository;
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
  const StateHolder<bool>& systemIsDark;
  Flavor flavor;
};

// What every feature stands on.
class Foundation {
 public:
  explicit Foundation(Surroundings surroundings)
      : outside(std::move(surroundings)), shell(outside.clock) {}
  ~Foundation();  // What was made ends in the reverse order.

  // Makes something that lives as long as this.
  template <class Made, class... Arguments>
  Made& make(Arguments&&... arguments) {
    const auto made = std::make_shared<Made>(std::forward<Arguments>(arguments)...);
    made_.push_back(made);
    return *made;
  }

  const Surroundings outside;
  Shell shell;

 private:
  std::vector<std::shared_ptr<void>> made_;
};

struct Appearance {
  LocaleController& locale;
  LocalizationScope& l10n;
  ThemeModeController& themeMode;
  Theme& theme;
};

// The ways to the other processes. Whoever runs the root starts the gate and attaches the tray.
struct Backend {
  Channels& channels;
  Bootstrap& gate;
  Value<AppProxyRoute>& proxyRoute;
  AppLinks& links;
  WindowControl& window;
  TrayStartWindow& trayStart;
  HelperChannel& tray;
};

struct SignIn {
  Account& account;
  AuthApi& api;
  AuthController& auth;
};

struct Settings {
  SettingsRepository& repository;
  AgentSettingsController& controller;
  ServiceRestart& restart;
};

struct SettingsPages {
  PageWithBack settings, proxy;
};

// How many drives of the signed-in account are mounted.
int mountedDrives(const Drives& drives, const AuthController& auth);

// What they take by reference must live as long as the root, as all does that they give.
Appearance& addAppearance(Foundation& root);
Backend& addBackend(Foundation& root, Appearance& appearance);
Drives& addDrives(Foundation& root, Appearance& appearance, Backend& backend);
SignIn& addSignIn(Foundation& root, Backend& backend, Drives& drives);
Settings& addSettings(Foundation& root, Backend& backend, Drives& drives, SignIn& sign_in);
BrowseHost& addBrowse(Foundation& root, Appearance& appearance, Backend& backend, Drives& drives,
                      Settings& settings);
SettingsPages& addSettingsPages(Foundation& root, Appearance& appearance, Backend& backend,
                                Drives& drives, Settings& settings, BrowseHost& browse);
void addSignInScreens(Foundation& root, Appearance& appearance, Drives& drives, SignIn& sign_in,
                      Settings& settings, SettingsPages& pages);
void addAbout(Foundation& root, Appearance& appearance, Backend& backend, Drives& drives,
              SignIn& sign_in, Settings& settings);
UploadsController& addUploads(Foundation& root, Appearance& appearance, Backend& backend,
                              Drives& drives, Settings& settings, BrowseHost& browse);
Wizard& addWizard(Foundation& root, Appearance& appearance, Backend& backend, Drives& drives,
                  SignIn& sign_in, BrowseHost& browse);

// What start-up, window and tests use of them.
struct Features {
  Appearance& appearance;
  Backend& backend;
  Drives& drives;
  SignIn& signIn;
  Settings& settings;
  BrowseHost& browse;
  UploadsController& uploads;
  Wizard& wizard;
};

}  // namespace ui
