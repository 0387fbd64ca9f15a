#include "ui/screens/browse/tests/page_fixture.h"

#include <QMimeData>
#include <QQuickItem>
#include <QQuickWindow>
#include <QTest>

#include "connectors/tests/fake/cloud_test.h"
#include "ui/drives/drive_lookup.h"
#include "ui/screens/browse/browse_page_model.h"

namespace ui {

using ::test::await;

BrowsePageTest::BrowsePageTest() : ui_(openPage()) {
  fake::ShortenPauses();
  await(agent_->connect());
  await(service_->init());
  host_.browser.downloadDir.set(QString::fromStdString(downloads_.path()));
  readDrives();
  ui_.resize(1180, 720);
}

::test::Driver& BrowsePageTest::openPage() {
  shell_.pages[NavDestination::browse] = browsePage(host_, real_clock_, l10n_);
  shell_.navigation.set(NavDestination::browse);
  shell_.signedIn.set(true);
  return open();
}

void BrowsePageTest::TearDown() {
  WindowTest::TearDown();
  await(host_.browser.transfers.cancelAll());
  await(host_.browser.closeAll());
  await(agent_->shutdown());
  await(service_->shutdown());
}

QString BrowsePageTest::addDrive(const std::string& name, const ::test::DriveSpec& storage) {
  return addDrive(::test::StorageRecord(name, storage));
}

QString BrowsePageTest::addDrive(const JsonObject& record) {
  const std::string id = system_.agent.AddDrive(token_, record);
  readDrives();
  return QString::fromStdString(system_.agent.Entry(token_, id).TextAt("guid"));
}

void BrowsePageTest::readDrives() {
  std::vector<Drive> drives;
  for (const JsonObject& entry : system_.agent.Entries(token_)) {
    if (const auto drive = driveFromListItem(entry)) drives.push_back(*drive);
  }
  host_.drives.set(AsyncValue<std::vector<Drive>>::data(drives));
}

JsonObject BrowsePageTest::record(const QString& guid) {
  readDrives();
  return await(edits_.info(driveWithGuid(*host_.drives.state().value, guid)->id));
}

void BrowsePageTest::openDrive(const QString& guid) {
  ui_.click("browse.launcher.card." + guid);
  awaitListing();
}

void BrowsePageTest::awaitListing() {
  ui_.waitUntil("the listing", [&] { return host_.browser.actions().state().folderReady; });
}

void BrowsePageTest::awaitTransfers() {
  ui_.waitUntil("the transfers", [&] {
    const BrowseTransferState& state = host_.browser.transfers.state();
    return !state.transfers.isEmpty() && state.activeCount == 0;
  });
}

QStringList BrowsePageTest::rows() {
  ui_.flush();
  QStringList paths;
  for (const QString& key : ui_.keys("browse.row.")) {
    if (!key.endsWith(".check") && !key.endsWith(".kebab") && !key.endsWith(".lock"))
      paths += key.mid(11);
  }
  return paths;
}

void BrowsePageTest::select(const QString& path) {
  ui_.click("browse.row." + path);
  ui_.waitUntil(path + " to be selected", [&] { return selected().contains(path); });
}

QPoint BrowsePageTest::middleOf(const QString& key) {
  const QQuickItem& item = ui_.wait(key);
  ui_.flush();
  return item.mapToScene({item.width() / 2, item.height() / 2}).toPoint();
}

void BrowsePageTest::dragRow(const QString& path, const QString& target_key,
                             const QString& picture) {
  const QPoint from = middleOf("browse.row." + path), to = middleOf(target_key);
  QTest::mousePress(&ui_.window(), Qt::LeftButton, Qt::NoModifier, from);
  for (const QPoint place : {from + QPoint(30, 0), to + QPoint(1, 0), to}) {
    QTest::mouseMove(&ui_.window(), place);
    ui_.flush();
  }
  if (!picture.isEmpty()) ui_.picture("browse", picture);
  QTest::mouseRelease(&ui_.window(), Qt::LeftButton, Qt::NoModifier, to);
}

Qt::DropAction BrowsePageTest::dropFiles(const QStringList& paths, const QString& picture) {
  QList<QUrl> urls = {QUrl("smb://server/share/file")};
  for (const QString& path : paths)
    urls += QUrl::fromLocalFile(QString::fromStdString(local_ / path.toStdString()));
  QMimeData data;
  data.setUrls(urls);
  const QPoint place = middleOf("browse.drop.target");
  const Qt::DropActions offered = Qt::CopyAction | Qt::MoveAction;
  QDragEnterEvent enter(place, offered, &data, Qt::LeftButton, Qt::ShiftModifier);
  QCoreApplication::sendEvent(&ui_.window(), &enter);
  if (!picture.isEmpty()) ui_.picture("browse", picture);
  QDropEvent drop(place, offered, &data, Qt::LeftButton, Qt::ShiftModifier);
  QCoreApplication::sendEvent(&ui_.window(), &drop);
  return drop.isAccepted() ? drop.dropAction() : Qt::IgnoreAction;
}

}  // namespace ui
