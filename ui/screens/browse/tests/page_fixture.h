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
  QString AddDrive(const std::string& name, const ::test::DriveSpec& storage);
  QString AddDrive(const JsonObject& record);
  void ReadDrives();
  JsonObject Record(const QString& guid);
  // By its card; waits for the listing.
  void OpenDrive(const QString& guid);
  void AwaitListing();
  void AwaitTransfers();

  // The paths of the rows in sight, and of the selected ones.
  QStringList Rows();
  QStringList Selected() const {
    return host_.browser.controller.value().selectedPaths.paths().toList();
  }
  // A click, and the wait for it to count.
  void Select(const QString& path);
  QPoint MiddleOf(const QString& key);
  // Takes a picture before it lets go, when that has a name.
  void DragRow(const QString& path, const QString& target_key, const QString& picture = {});
  // As a file manager does that would rather move them; paths are below local_. The action taken.
  Qt::DropAction DropFiles(const QStringList& paths, const QString& picture = {});
  void Picture(const QString& state) {
    ui_.Picture("browse", state);
    ExpectFitsInEveryLanguage(ui_, l10n_, "browse-" + state);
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
  ::test::Driver& OpenPage();
};

}  // namespace ui
