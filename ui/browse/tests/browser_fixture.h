// The browser without a window, over the real library and real storages.
#pragma once

#include <gmock/gmock.h>

#include <map>

#include "connectors/tests/conformance.h"
#include "tests/support/support.h"
#include "ui/browse/browse_errors.h"
#include "ui/browse/browser.h"
#include "ui/l10n/localization_scope.h"
#include "ui/state/tests/loop.h"

namespace ui {

// Every file below a folder with its content; a folder is "name/" with none.
using DiskTree = std::map<std::string, std::string>;
DiskTree treeOf(const std::string& folder);
void writeTree(const std::string& folder, const DiskTree& tree);
// So large that no transfer of it ends before the test has stepped in; it takes no space.
void writeHugeFile(const std::string& path);

// A storage whose files the test can see on the disk.
struct Remote {
  enum class Kind { kFolder, kWebDav, kSftp, kFtp };
  explicit Remote(Kind kind);

  std::string operator/(const std::string& path) const { return root + "/" + path; }

  std::shared_ptr<::test::Storage> storage;
  std::string root;
};
void PrintTo(Remote::Kind kind, std::ostream* out);

class BrowserTest : public testing::Test {
 protected:
  BrowserTest();
  ~BrowserTest() override;

  // Ends the browser as a shutdown does, and makes a new one with the same preferences and drives.
  void restart();
  // The name is also its guid and its id.
  void addDrive(const QString& name, const ::test::DriveSpec& storage);
  void open(const QString& drive);
  void enter(const QString& folder);

  const BrowserState& shown() const { return browser_->controller.value(); }
  QStringList names() const;
  FileEntry entry(const QString& name) const;
  BrowseBatch select(const QStringList& names);

  // Runs `action` once, when the server has listed a folder that is not empty and the browser has
  // yet to act on that.
  void afterNextListing(std::function<void()> action);

  // Both only queue. Paths are below local_.
  BrowseFailures upload(const QStringList& paths,
                        BrowseConflictChoice choice = BrowseConflictChoice::skip);
  BrowseUploadPlan planUpload(const QStringList& paths);
  BrowseFailures download(const QStringList& names);
  void awaitTransfers();
  // Their messages, by remote path.
  std::map<QString, QString> failedRows() const;
  void retryFailedRows();

  SystemClock clock_;
  LocalizationScope l10n_{{Locale{"en"}}};
  const ::test::TempDir local_, downloads_;
  // What the agent would hold.
  std::map<QString, JsonObject> records_;
  int saves_ = 0;
  int save_code_ = 0;
  QString account_token_;
  DriveItemType drives_type_ = DriveItemType::personal;
  std::optional<Browser> browser_;

 private:
  void shutDown();
};

// The same on each kind of Remote, with its drive "Work".
class EveryRemote : public BrowserTest, public testing::WithParamInterface<Remote::Kind> {
 protected:
  EveryRemote() { addDrive("Work", remote_.storage->Drive()); }

  Remote remote_{GetParam()};
};

}  // namespace ui
