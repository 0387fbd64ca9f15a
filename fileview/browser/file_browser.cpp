#include "fileview/browser/file_browser.h"

#include "fileview/browser/manager.h"

FileBrowser::FileBrowser(TSCore* core, JsonObject& drive, QWidget* parent, FileBrowserTimes times)
    : QWidget(parent), manager_(new FileBrowserManager(core, drive, parent, times)) {
  hide();  // It has nothing to show, and would lie over its parent's corner.
}

FileBrowser::~FileBrowser() { manager_->End(); }

void FileBrowser::ActivateFBWindow() { manager_->ActivateFBWindow(); }

void FileBrowser::UpdateInfo(JsonObject info) { manager_->UpdateInfo(info); }
