// The browse page in a real window, with the real agent, service, account server and storages.
#pragma once

#include "tests/system/agent.h"
#include "ui/browse/browse_host.h"
#include "ui/browse/tests/browser_fixture.h"
#include "ui/drives/drive_edit_repository.h"
#include "ui/ffi/agent_channel.h"
#include "ui/ffi/fs_channel.h"
#include "ui/tests/window_test.h"

namespace ui {

class BrowsePageTest : public ::test::WindowTest {
 protected:
  BrowsePageTest();
  void TearDown() override;

  // Gives its guid.
  QString addDrive(const std::string& name, const ::test::DriveSpec& storage);
  QString addDrive(const JsonObject& record);
  void readDrives();
  JsonObject record(const QString& guid);
  // By its card; waits for the listing.
  void openDrive(const QString& guid);
  void awaitListing();
  void awaitTransfers();

  // The paths of the rows in sight, and of the selected ones.
  QStringList rows();
  QStringList selected() const {
    return host_.browser.controller.value().selectedPaths.paths().toList();
  }
  // A click, and the wait for it to count.
  void select(const QString& path);
  QPoint middleOf(const QString& key);
  // Takes a picture before it lets go, when that has a name.
  void dragRow(const QString& path, const QString& target_key, const QString& picture = {});
  // As a file manager does that would rather move them; paths are below local_. The action taken.
  Qt::DropAction dropFiles(const QStringList& paths, const QString& picture = {});
  void picture(const QString& state) {
    ui_.picture("browse", state);
    expectFitsInEveryLanguage(ui_, l10n_, "browse-" + state);
  }

  ::test::AgentSystem system_;
  const std::string token_ = system_.SignIn();
  const ::test::TempDir local_, downloads_;
  SystemClock real_clock_;
  const std::shared_ptr<AgentChannel> agent_ = newFfiAgentChannel();
  const std::shared_ptr<FsChannel> service_ = newFfiFsChannel();
  const TokenReader read_token_ = [this] { return QString::fromStdString(token_); };
  DriveEditRepository edits_{*agent_, read_token_};
  BrowseHost host_{real_clock_, shell_, desktop_, l10n_,
                   agentDriveDirectory(*agent_, edits_, read_token_)};
  ::test::Driver& ui_;

 private:
  ::test::Driver& openPage();
};

}  // namespace ui
