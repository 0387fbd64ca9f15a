#include "ui/root/app_root.h"

#include "ui/screens/shell/main_window.h"

namespace ui {
namespace {

// In the order in which they need each other. Each is a local name, known only below its own line:
// one that is handed on before it is made doesn't compile.
Features addFeatures(Foundation& root) {
  Appearance& appearance = addAppearance(root);
  Backend& backend = addBackend(root, appearance);
  Drives& drives = addDrives(root, appearance, backend);
  SignIn& sign_in = addSignIn(root, backend, drives);
  Settings& settings = addSettings(root, backend, drives, sign_in);
  BrowseHost& browse = addBrowse(root, appearance, backend, drives, settings);
  SettingsPages& pages = addSettingsPages(root, appearance, backend, drives, settings, browse);
  addSignInScreens(root, appearance, drives, sign_in, settings, pages);
  addAbout(root, appearance, backend, drives, sign_in, settings);
  UploadsController& uploads = addUploads(root, appearance, backend, drives, settings, browse);
  Wizard& wizard = addWizard(root, appearance, backend, drives, sign_in, browse);
  return {appearance, backend, drives, sign_in, settings, browse, uploads, wizard};
}

}  // namespace

Foundation::~Foundation() {
  while (!made_.empty()) made_.pop_back();
}

AppRoot::AppRoot(Surroundings surroundings)
    : Foundation(std::move(surroundings)), Features(addFeatures(*this)) {}

std::unique_ptr<MainWindow> AppRoot::makeWindow() {
  return std::make_unique<MainWindow>(shell, outside.flavor, appearance.theme, appearance.l10n);
}

}  // namespace ui
