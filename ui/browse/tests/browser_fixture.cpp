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
using ::test::await;

DiskTree treeOf(const std::string& folder) {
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

void writeTree(const std::string& folder, const DiskTree& tree) {
  for (const auto& [path, content] : tree) {
    if (path.ends_with('/')) {
      fs::create_directories(folder + "/" + path);
    } else {
      ::test::WriteFile(folder + "/" + path, content);
    }
  }
}

void writeHugeFile(const std::string& path) {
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
  restart();
  browser_->downloadDir.set(QString::fromStdString(downloads_.path()));
}

BrowserTest::~BrowserTest() { shutDown(); }

void BrowserTest::shutDown() {
  if (!browser_) return;
  await(browser_->transfers.cancelAll());
  await(browser_->closeAll());
}

void BrowserTest::restart() {
  shutDown();
  const auto drive_of = [this](QString guid) {
    std::optional<Drive> drive;
    if (records_.contains(guid))
      drive = {.id = guid, .guid = guid, .name = guid, .itemType = drives_type_};
    return readyTask(drive);
  };
  const auto save = [this](Drive drive, JsonObject info) {
    ++saves_;
    if (save_code_ == 0) records_[drive.id] = info;
    return readyTask(save_code_);
  };
  browser_.emplace(
      clock_, l10n_,
      DriveDirectory{.driveOf = drive_of,
                     .loadInfo = [this](QString id) { return readyTask(records_.at(id)); },
                     .saveDrive = save,
                     .needsTeamSetup = [](const Drive&) { return false; },
                     .deviceGuid = [] { return readyTask(QString("this-device")); },
                     .accountToken = [this] { return readyTask(account_token_); }});
}

void BrowserTest::addDrive(const QString& name, const ::test::DriveSpec& storage) {
  records_[name] = JsonOf({{"type", storage.type},
                           {"protocol_info", JsonOf({{"pid", "test"}})},
                           {"connect_info", JsonObject(storage.sign_in)},
                           {"option_info", JsonObject(storage.options)},
                           {"mount_info", JsonOf({{"remote_path", storage.root_path}})}});
}

void BrowserTest::open(const QString& drive) {
  await(browser_->controller.openDrive(drive));
  EXPECT_EQ(errorText(shown().error) + errorText(browser_->controller.state().error), "");
}

void BrowserTest::enter(const QString& folder) {
  await(browser_->controller.enterFolder(entry(folder)));
}

QStringList BrowserTest::names() const {
  QStringList names;
  for (const FileEntryRef& entry : browseVisibleEntries(shown())) names.append(entry->name);
  return names;
}

FileEntry BrowserTest::entry(const QString& name) const {
  const auto found = std::ranges::find(shown().entries, name, &FileEntry::name);
  if (found == shown().entries.end()) throw std::runtime_error("not listed: " + name.toStdString());
  return **found;
}

BrowseBatch BrowserTest::select(const QStringList& names) {
  browser_->controller.clearSelection();
  for (const QString& name : names) browser_->controller.toggleSelect(entry(name).path);
  return browser_->controller.selectedBatch();
}

void BrowserTest::afterNextListing(std::function<void()> action) {
  auto* const once = new QObject(&browser_->events);
  QObject::connect(&browser_->events, &TsbrEvents::chunk, once, [this, once, action] {
    browser_->events.disconnect(once);
    action();
  });
}

BrowseUploadPlan BrowserTest::planUpload(const QStringList& paths) {
  QStringList files, folders;
  for (const QString& path : paths) {
    const QString whole = QString::fromStdString(local_ / path.toStdString());
    (await(browser_->local.isDirectory(whole)) ? folders : files).append(whole);
  }
  return await(
      browser_->transfers.planUploads(shown().driveGuid, "label", shown().path, files, folders));
}

BrowseFailures BrowserTest::upload(const QStringList& paths, BrowseConflictChoice choice) {
  return await(browser_->transfers.startUploads(planUpload(paths), choice));
}

BrowseFailures BrowserTest::download(const QStringList& names) {
  return await(
      browser_->transfers.downloadEntries(shown().driveGuid, "label", select(names).entries));
}

void BrowserTest::awaitTransfers() {
  ASSERT_TRUE(::test::RunUntil([&] { return browser_->transfers.state().activeCount == 0; },
                               std::chrono::minutes(3)));
}

std::map<QString, QString> BrowserTest::failedRows() const {
  std::map<QString, QString> failed;
  for (const auto& row : browser_->transfers.state().transfers) {
    if (row->status == BrowseTransferStatus::failed) failed[row->remotePath] = row->errorMessage;
  }
  return failed;
}

void BrowserTest::retryFailedRows() {
  for (const auto& row : browser_->transfers.state().liveRows()) {
    await(browser_->transfers.retry(row->key()));
  }
  awaitTransfers();
}

}  // namespace ui
