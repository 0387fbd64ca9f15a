#include "ui/screens/browse/tests/page_fixture.h"

#include <QMimeData>
#include <QQuickItem>
#include <QQuickWindow>
#include <QTest>

#include "connectors/tests/fake/cloud_test.h"
#include "ui/drives/drive_lookup.h"
#include "ui/screens/browse/browse_page_model.h"

namespace ui {

using ::test::Await;

BrowsePageTest::BrowsePageTest() : ui_(OpenPage()) {
  fake::ShortenPauses();
  Await(agent_->connect());
  Await(service_->init());
  host_.browser.downloadDir.set(QString::fromStdString(downloads_.path()));
  ReadDrives();
  ui_.Resize(1180, 720);
}

::test::Driver& BrowsePageTest::OpenPage() {
  shell_.pages[NavDestination::browse] = browsePage(host_, real_clock_, l10n_);
  shell_.navigation.Set(NavDestination::browse);
  shell_.signed_in.Set(true);
  return Open();
}

void BrowsePageTest::TearDown() {
  WindowTest::TearDown();
  Await(host_.browser.transfers.cancelAll());
  Await(host_.browser.closeAll());
  Await(agent_->shutdown());
  Await(service_->shutdown());
}

QString BrowsePageTest::AddDrive(const std::string& name, const ::test::DriveSpec& storage) {
  return AddDrive(::test::StorageRecord(name, storage));
}

QString BrowsePageTest::AddDrive(const JsonObject& record) {
  const std::string id = system_.agent.AddDrive(token_, record);
  ReadDrives();
  return QString::fromStdString(system_.agent.Entry(token_, id).TextAt("guid"));
}

void BrowsePageTest::ReadDrives() {
  std::vector<Drive> drives;
  for (const JsonObject& entry : system_.agent.Entries(token_)) {
    if (const auto drive = driveFromListItem(entry)) drives.push_back(*drive);
  }
  host_.drives.Set(AsyncValue<std::vector<Drive>>::Data(drives));
}

JsonObject BrowsePageTest::Record(const QString& guid) {
  ReadDrives();
  return Await(edits_.info(driveWithGuid(*host_.drives.state().value, guid)->id));
}

void BrowsePageTest::OpenDrive(const QString& guid) {
  ui_.Click("browse.launcher.card." + guid);
  AwaitListing();
}

void BrowsePageTest::AwaitListing() {
  ui_.WaitUntil("the listing", [&] { return host_.browser.actions().state().folderReady; });
}

void BrowsePageTest::AwaitTransfers() {
  ui_.WaitUntil("the transfers", [&] {
    const BrowseTransferState& state = host_.browser.transfers.state();
    return !state.transfers.isEmpty() && state.activeCount == 0;
  });
}

QStringList BrowsePageTest::Rows() {
  ui_.Flush();
  QStringList paths;
  for (const QString& key : ui_.Keys("browse.row.")) {
    if (!key.endsWith(".check") && !key.endsWith(".kebab") && !key.endsWith(".lock"))
      paths += key.mid(11);
  }
  return paths;
}

void BrowsePageTest::Select(const QString& path) {
  ui_.Click("browse.row." + path);
  ui_.WaitUntil(path + " to be selected", [&] { return Selected().contains(path); });
}

QPoint BrowsePageTest::MiddleOf(const QString& key) {
  const QQuickItem& item = ui_.Wait(key);
  ui_.Flush();
  return item.mapToScene({item.width() / 2, item.height() / 2}).toPoint();
}

void BrowsePageTest::DragRow(const QString& path, const QString& target_key,
                             const QString& picture) {
  const QPoint from = MiddleOf("browse.row." + path), to = MiddleOf(target_key);
  QTest::mousePress(&ui_.window(), Qt::LeftButton, Qt::NoModifier, from);
  for (const QPoint place : {from + QPoint(30, 0), to + QPoint(1, 0), to}) {
    QTest::mouseMove(&ui_.window(), place);
    ui_.Flush();
  }
  if (!picture.isEmpty()) ui_.Picture("browse", picture);
  QTest::mouseRelease(&ui_.window(), Qt::LeftButton, Qt::NoModifier, to);
}

Qt::DropAction BrowsePageTest::DropFiles(const QStringList& paths, const QString& picture) {
  QList<QUrl> urls = {QUrl("smb://server/share/file")};
  for (const QString& path : paths)
    urls += QUrl::fromLocalFile(QString::fromStdString(local_ / path.toStdString()));
  QMimeData data;
  data.setUrls(urls);
  const QPoint place = MiddleOf("browse.drop.target");
  const Qt::DropActions offered = Qt::CopyAction | Qt::MoveAction;
  QDragEnterEvent enter(place, offered, &data, Qt::LeftButton, Qt::ShiftModifier);
  QCoreApplication::sendEvent(&ui_.window(), &enter);
  if (!picture.isEmpty()) ui_.Picture("browse", picture);
  QDropEvent drop(place, offered, &data, Qt::LeftButton, Qt::ShiftModifier);
  QCoreApplication::sendEvent(&ui_.window(), &drop);
  return drop.isAccepted() ? drop.dropAction() : Qt::IgnoreAction;
}

}  // namespace ui
