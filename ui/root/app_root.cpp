#include "ui/root/app_root.h"

#include "ui/screens/shell/main_window.h"

namespace ui {

AppRoot::AppRoot(Surroundings surroundings)
    : outside(std::move(surroundings)), shell(outside.clock) {
  AddAppearance(*this);
  AddBackend(*this);
  AddDrives(*this);
  AddSignIn(*this);
  AddSettings(*this);
  AddBrowse(*this);
  AddAbout(*this);
  AddUploads(*this);
  AddWizard(*this);
}

AppRoot::~AppRoot() {
  while (!owned_.empty()) owned_.pop_back();
}

std::unique_ptr<MainWindow> AppRoot::MakeWindow() {
  return std::make_unique<MainWindow>(shell, outside.flavor, *theme, *l10n);
}

}  // namespace ui
