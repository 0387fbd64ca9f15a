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
  if (HasFailure()) std::cerr << log_.Text();
}

Driver& WizardTest::ui() {
  if (!ui_) ui_ = &StartSignedIn();
  ui::TsLog::setLevel(ui::TsLogLevel::debug);  // Reading the agent's settings raises it.
  return *ui_;
}

void WizardTest::StartAs(const std::string& token) {
  user_ = token;
  ASSERT_EQ(system_.agent.SignIn(token), 0);
  Root().sign_in.account.tokens.writeToken(QString::fromStdString(token));
  ui_ = &Start();
  ui_->Wait("shell");
}

void WizardTest::StartAgain() {
  Quit();
  ui_ = nullptr;
}

QString WizardTest::Address(const Server& server, const char* path) {
  return "127.0.0.1:" + QString::number(server.port()) + path;
}

void WizardTest::Begin(const QString& type) {
  ui().Click("drives.add");
  Choose(type);
}

void WizardTest::Choose(const QString& type) {
  ui().Click("driveAdd.protocol");
  ui().Click("driveAdd.protocol." + type);
  ui().WaitUntil("the forms",
                 [&] { return state().values.type == type && state().in<ui::DriveAddReady>(); });
  ui().WaitGone("driveAdd.protocol.menu");
}

void WizardTest::Edit(const QString& name) {
  const QString row = Row(name);
  ui().Click(row + ".action.more");
  ui().Click(row + ".menu.edit");
  ui().Wait("driveAdd.page");
  ui().WaitUntil("the forms", [&] { return !state().in<ui::DriveAddSchemaLoading>(); });
}

void WizardTest::FillSignIn(const QString& address, const QString& password) {
  Press("driveAdd.connect");
  ui().Type(Field("url.host"), address);
  ui().Type(Field("user"), kServerUser);
  ui().Type(Field("password"), password);
}

void WizardTest::Press(const QString& key) {
  ui().Click(key);
  AwaitFading();
}

void WizardTest::AwaitFading() {
  ui().WaitUntil("the end of the fading", [&] {
    const QQuickItem* views = ui().Find("driveAdd.views");
    return !views || std::ranges::all_of(views->childItems(), [](const QQuickItem* view) {
      return view->opacity() == (view->isEnabled() ? 1 : 0);
    });
  });
}

void WizardTest::Paste(const QString& key, const QString& text) {
  QGuiApplication::clipboard()->setText(text);
  ui().Type(key, "");
  ui().Press(Qt::Key_V, Qt::ControlModifier);
}

void WizardTest::AwaitConnected() {
  ui().WaitUntil("the test's end", [&] {
    return ui().Has("driveAdd.account") || (ui().Has("driveAdd.error") && !state().isEdit());
  });
  if (!ui().Has("driveAdd.account")) throw std::runtime_error("The test has failed.");
  AwaitFading();
}

void WizardTest::PickFolder(const QString& name) {
  Press("driveAdd.browse");
  QString found;
  ui().WaitUntil("the folder " + name, [&] {
    for (const QString& key : ui().Keys("driveAdd.folder.row.")) {
      if (ui().Text(key) == name) found = key;
    }
    return !found.isEmpty();
  });
  ui().Click(found);
  Submit();
}

void WizardTest::Save() {
  ui().Click("driveAdd.submit");
  ui().Wait("drives.page");
}

void WizardTest::Picture(const QString& name) {
  AwaitFading();
  ui().Picture("wizard", name);
  EXPECT_EQ(ui().CutTexts().join('|'), "") << name.toStdString();
  // A request that is under way may not wait that long.
  const bool under_way = name == "connecting" || name == "service-unresponsive";
  if (!under_way && Root().appearance.l10n.locale().language == "en") {
    ExpectFitsInEveryLanguage(ui(), Root().appearance.l10n, "wizard-" + name);
  }
}

QString WizardTest::Row(const QString& name) {
  QString row;
  ui().WaitUntil("the drive " + name, [&] {
    for (const auto& drive : Root().drives.controller.state().value.value_or(ui::DriveList())) {
      if (drive.name == name) row = "drives.row." + drive.id;
    }
    return !row.isEmpty();
  });
  return row;
}

JsonObject WizardTest::Record(const QString& name) {
  const std::string id = Row(name).section('.', 2).toStdString();
  return system_.agent.Record(user_.empty() ? Token() : user_, id);
}

std::string WizardTest::Mount(const QString& name) {
  const QString row = Row(name);
  ui().Click(row + ".action.connect");
  ui().WaitText(row + ".status", "Mounted");
  return MountPathOf(name.toStdString());
}

void WizardTest::OpenInBrowser(const QString& name) {
  const QString id = Row(name).section('.', 2);
  Root().drives.links.open_in_browser(Root().drives.controller.find(id)->guid);
}

void WizardTest::Upload(const std::string& path, const std::string& content) {
  WriteFile(path, content);
  system_.service.AwaitUpload(path);
}

bool WizardTest::Holds(int connection) {
  return Await(ui::ProtocolCalls::OfService().command(connection, {"get_root_id"})).text !=
         "no_cmd";
}

void WizardTest::AwaitDestroyed(int connection) {
  EXPECT_TRUE(Eventually([&] { return !Holds(connection); })) << "connection " << connection;
}

}  // namespace test
