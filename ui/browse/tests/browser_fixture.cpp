#include "ui/browse/tests/browser_fixture.h"

#include <filesystem>

#include "browse/tests/folder_storage.h"
#include "common/json_of.h"
#include "connectors/ftp/tests/ftp_storage.h"
#include "connectors/sftp/tests/sftp_storage.h"
#include "connectors/tests/fake/cloud_test.h"
#include "connectors/webdav/tests/apache_storage.h"
#include "ui/prefs/tests/fresh_prefs.h"

namespace ui {

namespace fs = std::filesystem;
using ::test::Await;

DiskTree TreeOf(const std::string& folder) {
  DiskTree tree;
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder)) {
    const std::string path = entry.path().lexically_relative(folder);
    if (entry.is_symlink()) {
      tree[path] = "link";
    } else if (!entry.is_directory()) {
      tree[path] = ::test::ReadFile(entry.path());
    } else if (fs::is_empty(entry)) {
      tree[path + "/"];
    }
  }
  return tree;
}

void WriteTree(const std::string& folder, const DiskTree& tree) {
  for (const auto& [path, content] : tree) {
    if (path.ends_with('/')) {
      fs::create_directories(folder + "/" + path);
    } else {
      ::test::WriteFile(folder + "/" + path, content);
    }
  }
}

void WriteHugeFile(const std::string& path) {
  ::test::WriteFile(path, "");
  fs::resize_file(path, 4LL << 30);
}

Remote::Remote(Kind kind) {
  const auto serve = [this](auto server) {
    root = server->OnDisk("");
    storage = server;
  };
  if (kind == Kind::kSftp) serve(std::make_shared<::test::SftpStorage>());
  if (kind == Kind::kFtp) serve(std::make_shared<::test::FtpStorage>());
  if (kind == Kind::kWebDav) {
    const auto apache = std::make_shared<::test::ApacheStorage>();
    root = apache->folder();
    storage = apache;
  }
  if (kind == Kind::kFolder) {
    const auto folder = std::make_shared<::test::FolderStorage>();
    root = folder->folder().path();
    storage = folder;
  }
}

void PrintTo(Remote::Kind kind, std::ostream* out) {
  *out << std::array{"Folder", "WebDav", "Sftp", "Ftp"}[static_cast<int>(kind)];
}

BrowserTest::BrowserTest() {
  fake::ShortenPauses();
  const ::test::FreshPrefs fresh;
  Restart();
  browser_->downloadDir.set(QString::fromStdString(downloads_.path()));
}

BrowserTest::~BrowserTest() { ShutDown(); }

void BrowserTest::ShutDown() {
  if (!browser_) return;
  Await(browser_->transfers.cancelAll());
  Await(browser_->closeAll());
}

void BrowserTest::Restart() {
  ShutDown();
  const auto drive_of = [this](QString guid) {
    std::optional<Drive> drive;
    if (records_.contains(guid))
      drive = {.id = guid, .guid = guid, .name = guid, .itemType = drives_type_};
    return Ready(drive);
  };
  const auto save = [this](Drive drive, JsonObject info) {
    ++saves_;
    if (save_code_ == 0) records_[drive.id] = info;
    return Ready(save_code_);
  };
  browser_.emplace(clock_, l10n_,
                   DriveDirectory{.driveOf = drive_of,
                                  .loadInfo = [this](QString id) { return Ready(records_.at(id)); },
                                  .saveDrive = save,
                                  .needsTeamSetup = [](const Drive&) { return false; },
                                  .deviceGuid = [] { return Ready(QString("this-device")); },
                                  .accountToken = [this] { return Ready(account_token_); }});
}

void BrowserTest::AddDrive(const QString& name, const ::test::DriveSpec& storage) {
  records_[name] = JsonOf({{"type", storage.type},
                           {"protocol_info", JsonOf({{"pid", "test"}})},
                           {"connect_info", JsonObject(storage.sign_in)},
                           {"option_info", JsonObject(storage.options)},
                           {"mount_info", JsonOf({{"remote_path", storage.root_path}})}});
}

void BrowserTest::Open(const QString& drive) {
  Await(browser_->controller.openDrive(drive));
  EXPECT_EQ(ErrorText(shown().error) + ErrorText(browser_->controller.state().error), "");
}

void BrowserTest::Enter(const QString& folder) {
  Await(browser_->controller.enterFolder(Entry(folder)));
}

QStringList BrowserTest::Names() const {
  QStringList names;
  for (const FileEntryRef& entry : browseVisibleEntries(shown())) names.append(entry->name);
  return names;
}

FileEntry BrowserTest::Entry(const QString& name) const {
  const auto found = std::ranges::find(shown().entries, name, &FileEntry::name);
  if (found == shown().entries.end()) throw std::runtime_error("not listed: " + name.toStdString());
  return **found;
}

BrowseBatch BrowserTest::Select(const QStringList& names) {
  browser_->controller.clearSelection();
  for (const QString& name : names) browser_->controller.toggleSelect(Entry(name).path);
  return browser_->controller.selectedBatch();
}

void BrowserTest::AfterNextListing(std::function<void()> action) {
  auto* const once = new QObject(&browser_->events);
  QObject::connect(&browser_->events, &TsbrEvents::chunk, once, [this, once, action] {
    browser_->events.disconnect(once);
    action();
  });
}

BrowseUploadPlan BrowserTest::Plan(const QStringList& paths) {
  QStringList files, folders;
  for (const QString& path : paths) {
    const QString whole = QString::fromStdString(local_ / path.toStdString());
    (Await(browser_->local.isDirectory(whole)) ? folders : files).append(whole);
  }
  return Await(
      browser_->transfers.planUploads(shown().driveGuid, "label", shown().path, files, folders));
}

BrowseFailures BrowserTest::Upload(const QStringList& paths, BrowseConflictChoice choice) {
  return Await(browser_->transfers.startUploads(Plan(paths), choice));
}

BrowseFailures BrowserTest::Download(const QStringList& names) {
  return Await(
      browser_->transfers.downloadEntries(shown().driveGuid, "label", Select(names).entries));
}

void BrowserTest::AwaitTransfers() {
  ASSERT_TRUE(::test::RunUntil([&] { return browser_->transfers.state().activeCount == 0; },
                               std::chrono::minutes(3)));
}

std::map<QString, QString> BrowserTest::FailedRows() const {
  std::map<QString, QString> failed;
  for (const auto& row : browser_->transfers.state().transfers) {
    if (row->status == BrowseTransferStatus::failed) failed[row->remotePath] = row->errorMessage;
  }
  return failed;
}

void BrowserTest::RetryFailedRows() {
  for (const auto& row : browser_->transfers.state().liveRows()) {
    Await(browser_->transfers.retry(row->key()));
  }
  AwaitTransfers();
}

}  // namespace ui
