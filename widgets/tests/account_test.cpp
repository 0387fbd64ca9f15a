// What talks to the account service: the sign-in page, the dynamic help and the update dialog.
#include <QApplication>
#include <QCheckBox>
#include <QFileInfo>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QSettings>
#include <QTest>
#include <QTextBrowser>
#include <QThreadPool>
#include <thread>

#include "agent/tscore/tscore.h"
#include "connectors/tests/fake/service.h"
#include "standins/server/tests/account_server.h"
#include "widgets/controls/flat_button.h"
#include "widgets/dialogs/flat_update.h"
#include "widgets/frame/flat_ui.h"
#include "widgets/kit/form.h"
#include "widgets/login/login_page.h"
#include "widgets/login/login_window.h"
#include "widgets/ovui.h"
#include "widgets/pages/dynamic_help.h"
#include "widgets/tests/host.h"

namespace {

using namespace std::chrono_literals;
using test::Click;
using test::Find;
using test::RunUntil;

constexpr char kEmail[] = "ann@example.org";

class SignInPage : public test::HostTest {
 protected:
  SignInPage() {
    page->SetTSCore(&core);
    page->SetApprovalWait(20ms, 60s);
    QObject::connect(page, &OVLogin::login, [this](AERROR result) { results.push_back(result); });
    window->AddTabContent(page);
    ui.ExecuteDialog(window);
    test::ShowAndActivate(&ui);
  }
  ~SignInPage() override { QThreadPool::globalInstance()->waitForDone(); }

  void Submit(const char* password = test::kAccountPassword) {
    test::Type(Find(page, "email"), kEmail);
    test::Type(Find(page, "password"), password);
    QTest::keyClick(Find(page, "password"), Qt::Key_Return);
  }

  AERROR Outcome() {
    EXPECT_TRUE(RunUntil([&] { return !results.empty(); }));
    EXPECT_EQ(results.size(), 1u);
    return results.empty() ? AERROR::TIMEDOUT : std::exchange(results, {}).front();
  }

  bool BecomesIdle() {
    return RunUntil([&] { return Find(page, "email")->isEnabled() && button->isEnabled(); }) &&
           button->text() == "Login";
  }
  bool WaitsForApproval() {
    return RunUntil([&] { return button->text() == "Cancel 2FA" && button->isEnabled(); });
  }

  test::AccountServer server;
  // On a busy machine the server may need more than the usual ten seconds.
  TSCore core{TSCore::Host{.time_limit = 60s}};
  std::vector<AERROR> results;
  FlatUI ui;
  OVLoginBase* const window = new OVLoginBase;
  OVLogin* const page = new OVLogin(&ui);
  QPushButton* const button = Find<QPushButton>(page, "login");
};

TEST_F(SignInPage, RefusesAWrongPasswordAndRemembersARightOne) {
  server.AddAccount(kEmail);
  test::AnswerNextModal([](QWidget* box) {
    EXPECT_EQ(Find<QLabel>(box, "message")->text(), "Email address required to login");
    box->close();
  });
  Click(button);

  Click(Find(page, "remember"));
  Submit("wrong");
  EXPECT_EQ(Outcome(), AERROR::AUTH_FAILED);
  ASSERT_TRUE(BecomesIdle());
  EXPECT_FALSE(QSettings().contains("login"));

  Submit();
  EXPECT_EQ(Outcome(), AERROR::SUCCESS);
  EXPECT_FALSE(button->isEnabled());
  const QSettings settings;
  EXPECT_EQ(TSCore::Decrypt(settings.value("login").toString().toStdString(), core.QueryDeviceID()),
            core.GetToken());
  EXPECT_FALSE(QFileInfo(settings.fileName()).permissions() &
               (QFile::ReadGroup | QFile::ReadOther));
  EXPECT_THAT(test::ReadFile(settings.fileName().toStdString()), Not(testing::HasSubstr("ann")));

  OVLogin next_start(&ui);
  next_start.SetTSCore(&core);
  EXPECT_EQ(Find<QLineEdit>(&next_start, "email")->text(), kEmail);
  EXPECT_TRUE(next_start.RememberLogin());
}

TEST_F(SignInPage, AnApprovalCanBeCancelledRunOutAndArrive) {
  server.AddAccount(kEmail, "--two-factor");
  Submit();
  ASSERT_TRUE(WaitsForApproval());
  Click(button);
  ASSERT_TRUE(BecomesIdle());
  EXPECT_TRUE(results.empty());

  page->SetApprovalWait(10ms, 30ms);
  Submit();
  EXPECT_EQ(Outcome(), AERROR::AUTH_WAIT_FOR_APPROVAL);
  ASSERT_TRUE(BecomesIdle());

  page->SetApprovalWait(20ms, 60s);
  Submit();
  ASSERT_TRUE(WaitsForApproval());
  server.Approve(kEmail);
  EXPECT_EQ(Outcome(), AERROR::SUCCESS);
  EXPECT_FALSE(button->isEnabled());
  EXPECT_EQ(core.Refresh(), AERROR::SUCCESS);
  EXPECT_FALSE(QSettings().contains("login"));
}

TEST_F(SignInPage, MayBeDestroyedDuringARequest) {
  server.AddAccount(kEmail);
  page->SetRememberLogin(true);
  server.Freeze();
  Submit();
  delete page;  // Gives up waiting.
  server.Thaw();
  QThreadPool::globalInstance()->waitForDone();
  QApplication::processEvents();
  EXPECT_TRUE(results.empty());
  EXPECT_FALSE(QSettings().contains("login"));
}

TEST_F(SignInPage, ASocialButtonKeepsThePageDisabledOnlyWhenTheHostTakesOver) {
  QObject::connect(page, &OVLogin::oauth, [](QString name, bool* ret) { *ret = name == "apple"; });
  Click(Find(page, "google"));
  EXPECT_TRUE(button->isEnabled());
  Click(Find(page, "apple"));
  EXPECT_FALSE(button->isEnabled());
}

TEST_F(SignInPage, Pictures) {
  server.AddAccount(kEmail, "--two-factor");
  page->SetIcon(QApplication::windowIcon().pixmap(64), nullptr, 0);
  EXPECT_EQ(window->AddLinkButton("Create an Account", "")->objectName(), "create_an_account");
  window->AddButton("Proxy settings");
  test::Photograph(&ui, "widgets", "sign-in");
  Submit();
  ASSERT_TRUE(WaitsForApproval());
  test::Photograph(&ui, "widgets", "sign-in-waiting");
  Click(button);
}

using Help = test::HostTest;

TEST_F(Help, EachTopicGivesItsControlOneButton) {
  // The stand-in for the account service has no topics.
  fake::Running<fake::Service> service;
  service.OpenRoute("GET", "/api/v1/help_topics/{}/", [](const fake::Request&) {
    return fake::Response{.body = R"({"next": null, "results": [
        {"keyword": "cache:size", "id": 1}, {"keyword": "cache:path", "id": 2},
        {"keyword": "cache:box", "id": 3}, {"keyword": "cache:absent", "id": 4}]})"};
  });
  TSCore core({.api_server = service.url()});

  using namespace form;
  auto* page = Make<FlatBaseContent>("cache");
  page->setWindowTitle("CACHE");
  auto *size = Make<QLineEdit>("size", "4"), *path = Make<QLineEdit>("path", "/var/cache");
  auto* box = Make<QGroupBox>("box", "Uploads");
  Fill(box, Column("", {new QCheckBox("Show progress")}));
  Fill(page, Column("", {Row("", {new QLabel("Size"), size, new QLabel("GB")}), path, box,
                         GrowingDown()}));
  auto* other = new FlatBaseContent;
  other->setWindowTitle("GENERAL");
  auto* window = Make<FlatBase>("FlatBase", nullptr, FLATBASE_BUTTONS);
  window->AddTabContent(page);
  window->AddTabContent(other);
  window->GetButtonLayout()->addWidget(new QPushButton("APPLY"));
  FlatUI ui;
  ui.AddPage(window);
  ui.show();

  emit page->activated();  // Before the help has started.
  ASSERT_TRUE(InitHelp(&core, &ui));
  EXPECT_EQ(page->findChildren<HelpButton*>().size(), 3);
  service.Stop();
  ui.ReloadDynamicHelp();
  delete Find(page, "cache_box_help");
  emit page->activated();
  EXPECT_EQ(page->findChildren<HelpButton*>().size(), 3);
  test::Photograph(&ui, "widgets", "page-window");

  for (QWidget* control : {size, path}) {
    QWidget* help = Find(page, "cache_" + control->objectName() + "_help");
    EXPECT_EQ(help->parent(), control->parent());
    EXPECT_GT(help->x(), control->geometry().right());
  }
  test::Browser browser;
  Click(Find(page, "cache_path_help"));
  Click(Find(&ui, "help"));
  const QString pages = QString::fromStdString(service.url()) + "/plans_products/Tessara3/help/";
  EXPECT_EQ(browser.opened, QList<QUrl>({pages + "?id=2", pages + "?keyword=cache"}));
}

TEST_F(Help, TheHelpButtonFollowsThePageOnTheScreen) {
  fake::Running<fake::Service> service;
  TSCore core({.api_server = service.url()});
  const auto page = [](const char* name) {
    auto* made = form::Make<FlatBaseContent>(name);
    made->setWindowTitle(name);
    return made;
  };
  FlatUI ui;
  auto* window = new FlatBase;
  FlatBaseContent *first = page("first"), *second = page("second"), *deeper = page("deeper");
  window->AddTabContent(first);
  window->AddTabContent(second);
  ui.AddPage(window);
  ui.AddPage(form::Make<QWidget>("plain"));
  ui.show();
  InitHelp(&core, &ui);
  ui.ChangePage(0);

  const test::Browser browser;
  const auto help = [&] {
    Click(Find(&ui, "help"));
    return browser.opened.last().query();
  };
  EXPECT_EQ(help(), "keyword=first");
  Click(Find(window, "second"));
  EXPECT_EQ(help(), "keyword=second");
  emit second->move(deeper);
  EXPECT_EQ(help(), "keyword=deeper");
  emit deeper->back(FLATBASE_BACK_NONE);
  EXPECT_EQ(help(), "keyword=second");
  ui.ChangePage(1);
  EXPECT_EQ(help(), "keyword=plain");

  auto* dialog = new FlatBase;
  dialog->AddTabContent(page("dialog"));
  ui.ExecuteDialog(dialog);
  EXPECT_EQ(help(), "keyword=dialog");
  emit dialog->closeui();
  EXPECT_EQ(help(), "keyword=plain");

  // A page that its host has not named leaves the help to the host.
  int asked = 0;
  QObject::connect(&ui, &FlatUI::help, [&asked] { ++asked; });
  ui.ChangePage(ui.AddPage(page("FlatBaseContent")));
  const auto opened = browser.opened;
  Click(Find(&ui, "help"));
  EXPECT_EQ(browser.opened, opened);
  EXPECT_EQ(asked, 1);
}

class Update : public test::HostTest {
 protected:
  Update() {
    core.SetToken(server.NewUser(kEmail));
    const auto note = [this](const char* signal) {
      return
          [this, signal](auto... value) { (heard << signal << ... << QVariant(value).toString()); };
    };
    QObject::connect(&dialog, &FlatUpdate::latest, [=] { note("latest")(); });
    QObject::connect(&dialog, &FlatUpdate::remind, [=] { note("remind")(); });
    QObject::connect(&dialog, &FlatUpdate::found, [=](QString v) { note("found")(v); });
    QObject::connect(&dialog, &FlatUpdate::skip, [=](QString v) { note("skip")(v); });
    QObject::connect(&dialog, &FlatUpdate::update, [=](QString v) { note("update")(v); });
    QObject::connect(&dialog, &FlatUpdate::autoupdate, [=](bool v) { note("auto")(v); });
  }

  void Release(const char* version) {
    server.Set("RELEASE", "VERSION", version);
    server.Set("RELEASE", "BUILD", "1");
    server.Set("RELEASE", "DOWNLOAD_URL", "https://x/new");
  }

  QString Heard() { return std::exchange(heard, {}).join(' '); }
  QString Check() {
    std::thread([&] { dialog.CheckUpdate(false); }).join();
    QApplication::processEvents();
    return Heard();
  }

  test::AccountServer server;
  TSCore core;
  FlatUpdate dialog{&core};
  QStringList heard;
};

TEST_F(Update, TellsNoneNewerSkippedAndForcedApart) {
  EXPECT_EQ(Check(), "latest");
  Release("4.1.0");
  EXPECT_EQ(Check(), "found 4.1.0");
  EXPECT_FALSE(Find<QTextBrowser>(&dialog)->toPlainText().isEmpty());
  dialog.SetSkipVersion("4.1.0");
  EXPECT_EQ(Check(), "latest");
  server.Set("RELEASE", "FORCE", "1");
  EXPECT_EQ(Check(), "update https://x/new");
}

TEST_F(Update, PicturesItsNotesAndReportsEachButton) {
  // The stand-in's own notes have no markers.
  server.Stop();
  fake::HttpServer service(server.port(), [&](fake::HttpServer::Exchange& exchange) {
    if (exchange.request.path != "/notes") {
      return fake::Response{.body = R"({"version": "4.1.0", "build": "1",
          "download_url": "https://x/new", "release_note_url": ")" +
                                    server.url() + "/notes\"}"};
    }
    EXPECT_EQ(exchange.request.Query("app"), "Tessara3");
    EXPECT_EQ(exchange.request.Query("theme"), IsDarkMode() ? "dark" : "");
    return fake::Response{.body = R"(<h3>4.1.0</h3>
        <p><span class="label label-success">NEW</span> File locks for teams.</p>
        <p><span class="label label-info">IMPROVEMENTS</span> Large folders open sooner.</p>
        <p><span class="label label-danger">FIXED</span> An upload could stall.</p>)"};
  });
  ASSERT_EQ(Check(), "found 4.1.0");
  EXPECT_TRUE(Find<QLabel>(&dialog, "desc")->text().startsWith("Tessara3 4.1.0 is now available"));
  EXPECT_TRUE(Find<QTextBrowser>(&dialog)->toHtml().contains(":/ovui/new.png"));
  dialog.show();
  test::Photograph(&dialog, "widgets", "update");

  Click(Find(&dialog, "autoupdate"));
  for (const auto& [name, expected] : {std::pair{"skip", "auto true skip 4.1.0"},
                                       {"remind", "auto true remind"},
                                       {"install", "auto true update https://x/new"}}) {
    dialog.show();
    Click(Find(&dialog, name));
    EXPECT_EQ(Heard(), expected);
    EXPECT_EQ(dialog.result() == QDialog::Accepted, std::string(name) == "install");
  }
}

}  // namespace
