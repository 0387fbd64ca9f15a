#include "ui/screens/wizard/tests/wizard_test.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QQuickItem>

#include "ui/auth/account.h"
#include "ui/drives/drives.h"
#include "ui/l10n/localization_scope.h"
#include "ui/tests/languages.h"

namespace test {

WizardTest::~WizardTest() {
  if (HasFailure()) std::cerr << log_.text();
}

Driver& WizardTest::ui() {
  if (!ui_) ui_ = &startSignedIn();
  ui::TsLog::setLevel(ui::TsLogLevel::debug);  // Reading the agent's settings raises it.
  return *ui_;
}

void WizardTest::startAs(const std::string& token) {
  user_ = token;
  ASSERT_EQ(system_.agent.SignIn(token), 0);
  root().signIn.account.tokens.writeToken(QString::fromStdString(token));
  ui_ = &start();
  ui_->wait("shell");
}

void WizardTest::startAgain() {
  quit();
  ui_ = nullptr;
}

QString WizardTest::addressOf(const Server& server, const char* path) {
  return "127.0.0.1:" + QString::number(server.port()) + path;
}

void WizardTest::begin(const QString& type) {
  ui().click("drives.add");
  choose(type);
}

void WizardTest::choose(const QString& type) {
  ui().click("driveAdd.protocol");
  ui().click("driveAdd.protocol." + type);
  ui().waitUntil("the forms",
                 [&] { return state().values.type == type && state().in<ui::DriveAddReady>(); });
  ui().waitGone("driveAdd.protocol.menu");
}

void WizardTest::edit(const QString& name) {
  const QString row = rowKeyOf(name);
  ui().click(row + ".action.more");
  ui().click(row + ".menu.edit");
  ui().wait("driveAdd.page");
  ui().waitUntil("the forms", [&] { return !state().in<ui::DriveAddSchemaLoading>(); });
}

void WizardTest::fillSignIn(const QString& address, const QString& password) {
  press("driveAdd.connect");
  ui().type(field("url.host"), address);
  ui().type(field("user"), kServerUser);
  ui().type(field("password"), password);
}

void WizardTest::press(const QString& key) {
  ui().click(key);
  awaitFading();
}

void WizardTest::awaitFading() {
  ui().waitUntil("the end of the fading", [&] {
    const QQuickItem* views = ui().find("driveAdd.views");
    return !views || std::ranges::all_of(views->childItems(), [](const QQuickItem* view) {
      return view->opacity() == (view->isEnabled() ? 1 : 0);
    });
  });
}

void WizardTest::paste(const QString& key, const QString& text) {
  QGuiApplication::clipboard()->setText(text);
  ui().type(key, "");
  ui().press(Qt::Key_V, Qt::ControlModifier);
}

void WizardTest::awaitConnected() {
  ui().waitUntil("the test's end", [&] {
    return ui().has("driveAdd.account") || (ui().has("driveAdd.error") && !state().isEdit());
  });
  if (!ui().has("driveAdd.account")) throw std::runtime_error("The test has failed.");
  awaitFading();
}

void WizardTest::pickFolder(const QString& name) {
  press("driveAdd.browse");
  QString found;
  ui().waitUntil("the folder " + name, [&] {
    for (const QString& key : ui().keys("driveAdd.folder.row.")) {
      if (ui().text(key) == name) found = key;
    }
    return !found.isEmpty();
  });
  ui().click(found);
  submit();
}

void WizardTest::save() {
  ui().click("driveAdd.submit");
  ui().wait("drives.page");
}

void WizardTest::picture(const QString& name) {
  awaitFading();
  ui().picture("wizard", name);
  EXPECT_EQ(ui().cutTexts().join('|'), "") << name.toStdString();
  // A request that is under way may not wait that long.
  const bool under_way = name == "connecting" || name == "service-unresponsive";
  if (!under_way && root().appearance.l10n.locale().language == "en") {
    expectFitsInEveryLanguage(ui(), root().appearance.l10n, "wizard-" + name);
  }
}

QString WizardTest::rowKeyOf(const QString& name) {
  QString row;
  ui().waitUntil("the drive " + name, [&] {
    for (const auto& drive : root().drives.controller.state().value.value_or(ui::DriveList())) {
      if (drive.name == name) row = "drives.row." + drive.id;
    }
    return !row.isEmpty();
  });
  return row;
}

JsonObject WizardTest::recordOf(const QString& name) {
  const std::string id = rowKeyOf(name).section('.', 2).toStdString();
  return system_.agent.Record(user_.empty() ? token() : user_, id);
}

std::string WizardTest::mount(const QString& name) {
  const QString row = rowKeyOf(name);
  ui().click(row + ".action.connect");
  ui().waitText(row + ".status", "Mounted");
  return MountPathOf(name.toStdString());
}

void WizardTest::openInBrowser(const QString& name) {
  const QString id = rowKeyOf(name).section('.', 2);
  root().drives.links.openInBrowser(root().drives.controller.find(id)->guid);
}

void WizardTest::upload(const std::string& path, const std::string& content) {
  WriteFile(path, content);
  system_.service.AwaitUpload(path);
}

bool WizardTest::holds(int connection) {
  return await(ui::ProtocolCalls::ofService().command(connection, {"get_root_id"})).text !=
         "no_cmd";
}

void WizardTest::awaitDestroyed(int connection) {
  EXPECT_TRUE(Eventually([&] { return !holds(connection); })) << "connection " << connection;
}

}  // namespace test
