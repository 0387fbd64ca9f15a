#include "ui/root/app_root.h"

#include "ui/screens/shell/main_window.h"

namespace ui {
namespace {

// In the order in which they need each other. Each is a local name, known only below its own line:
// one that is handed on before it is made doesn't compile.
Features AddFeatures(Foundation& root) {
  Appearance& appearance = AddAppearance(root);
  Backend& backend = AddBackend(root, appearance);
  Drives& drives = AddDrives(root, appearance, backend);
  SignIn& sign_in = AddSignIn(root, backend, drives);
  Settings& settings = AddSettings(root, backend, drives, sign_in);
  BrowseHost& browse = AddBrowse(root, appearance, backend, drives, settings);
  SettingsPages& pages = AddSettingsPages(root, appearance, backend, drives, settings, browse);
  AddSignInScreens(root, appearance, drives, sign_in, settings, pages);
  AddAbout(root, appearance, backend, drives, sign_in, settings);
  UploadsController& uploads = AddUploads(root, appearance, backend, drives, settings, browse);
  Wizard& wizard = AddWizard(root, appearance, backend, drives, sign_in, browse);
  return {appearance, backend, drives, sign_in, settings, browse, uploads, wizard};
}

}  // namespace

Foundation::~Foundation() {
  while (!made_.empty()) made_.pop_back();
}

AppRoot::AppRoot(Surroundings surroundings)
    : Foundation(std::move(surroundings)), Features(AddFeatures(*this)) {}

std::unique_ptr<MainWindow> AppRoot::MakeWindow() {
  return std::make_unique<MainWindow>(shell, outside.flavor, appearance.theme, appearance.l10n);
}

}  // namespace ui
