// The connection forms of the real connectors, and of templates that show one rule each.
#include <QApplication>
#include <QCheckBox>
#include <QDialogButtonBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QThreadPool>

#include "agent/tscore/tscore.h"
#include "common/json_of.h"
#include "fileview/connector/protocol_connecter.h"
#include "fileview/forms/auth_template.h"
#include "fileview/forms/connection_helper.h"
#include "fileview/forms/url_widget.h"
#include "fileview/logger.h"
#include "fileview/tests/second_factor_connector.h"
#include "tests/servers/server.h"
#include "tests/support/recording_log.h"
#include "widgets/pages/flat_base.h"
#include "widgets/tests/host.h"

namespace {

using test::AnswerNextModal;
using test::Click;
using test::ClickButton;
using test::Find;
using test::RunUntil;
using test::Type;

class Forms : public test::HostTest, public IAuthCallback_V2 {
 protected:
  Forms() {
    logger = &log;
    manager.SetTSCore(&core);
  }
  ~Forms() override {
    window.reset();
    QThreadPool::globalInstance()->waitForDone();
    connector.reset();
    dll.reset();
    logger = nullptr;
    BindNothing();
  }

  // Any work makes the library let go of the logger.
  static void BindNothing() { ProtocolDll("", "", {}).Load(); }

  void AuthComplete(AERROR result) override { outcomes.push_back(result); }
  WId GetParent() override { return 0; }
  int GetBrowserFlags() override { return 0; }

  // False for a type whose library is not shipped.
  bool Load(const std::string& type) {
    window.reset();
    connector.reset();
    dll = std::make_unique<ProtocolDll>(type, type, QString());
    if (!dll->Load()) return false;
    connector = ShareRefObject(dll->GetProtocol(&manager));
    description = JsonObject::GetEmptyObject();
    if (auto auths = JsonObject::Parse(dll->GetAuthFields())) description.Insert("auths", *auths);
    if (auto opts = JsonObject::Parse(dll->GetOptFields())) description.Insert("opts", *opts);
    return true;
  }

  void Show(const char* title = "FORM", bool team_member = false) {
    window = std::make_unique<FlatBase>();
    form = new AuthTemplate(connector, "", title, nullptr, nullptr, team_member);
    ASSERT_TRUE(form->FromJson(description.ToText().c_str()));
    form->DoAuth(this, false);
    window->AddTabContent(form);
    window->resize(640, 900);
    test::ShowAndActivate(window.get());
  }

  JsonObject Collected(const char* section) {
    JsonObject values;
    for (const auto& [name, value] : form->CollectValues(std::as_const(description)[section]))
      values.Insert(name.c_str(), value);
    return values;
  }

  QLineEdit* Edit(const char* name) { return Find<QLineEdit>(form, name); }
  QString Address() { return Find<URLWidget>(form)->fullurl(); }

  // Presses OK, and gives the text of the box that follows once the form is back.
  QString Complaint() {
    QString text;
    AnswerNextModal([&](QWidget* box) {
      text = box->windowTitle() + ": " + Find<QLabel>(box, "message")->text();
      box->close();
    });
    ClickButton(form, "OK");
    EXPECT_TRUE(RunUntil([&] { return form->isEnabled(); }));
    return text;
  }

  JsonObject Accepted() {
    EXPECT_TRUE(RunUntil([&] { return !outcomes.empty(); }));
    EXPECT_THAT(std::exchange(outcomes, {}), testing::ElementsAre(AERROR::SUCCESS));
    return JsonObject(form->ToJson());
  }

  test::RecordingLog log{LOGLEVEL::MESSAGE};
  TSCore core;
  ProtocolManager manager;
  std::unique_ptr<ProtocolDll> dll;
  std::shared_ptr<IProtocol_V2> connector;
  JsonObject description;
  std::unique_ptr<FlatBase> window;
  AuthTemplate* form = nullptr;
  std::vector<AERROR> outcomes;
};

// Something other than what the form starts with.
void Change(JsonObject value) {
  const std::string id = value["id"];
  if (value.HasObject("value_hours")) {
    value.Insert("value_hours", "-3");
    value.Insert("value_mins", "30");
  } else if (id == "url") {
    value.Insert("value", "https://host:444/a/b");
  } else if (id == "charset" || id == "mount_point") {
    value.Insert("value", id == "charset" ? "Local charset" : "System root");
  } else if (value["value"].IsBool()) {
    value.Insert("value", true);
  } else if (id.find("type") == std::string::npos) {
    value.Insert("value", "77");
  }
}

TEST_F(Forms, EveryConnectorsFormGivesBackWhatItWasFilledWith) {
  int shipped = 0;
  for (const StorageType& type : BrowsableStorageTypes()) {
    if (!Load(type.id)) continue;
    SCOPED_TRACE(type.id);
    ++shipped;
    Show();
    std::map<std::string, std::string> stored;
    for (const std::string& section : description.GetKeys()) {
      JsonObject values = Collected(section.c_str());
      for (const std::string& name : values.GetKeys()) Change(values[name]);
      description[section].Insert("values", values);
      stored[section] = values.ToText();
    }
    Show();
    for (const auto& [section, values] : stored)
      EXPECT_EQ(Collected(section.c_str()).ToText(), values);

    if (dll->GetAuthType() != kAuthForm) continue;
    std::string account, password;
    QString account_label, password_label;
    dll->GetAccountPwdKeyLabel(account, account_label, password, password_label);
    ASSERT_TRUE(!account.empty() && !password.empty() && !account_label.isEmpty());
    Click(Find(form, "saveuserpassword"));
    for (QLineEdit* edit : {Edit(account.c_str()), Edit(password.c_str())}) {
      EXPECT_TRUE(edit->text().isEmpty() && !edit->isEnabled());
      EXPECT_FALSE(Find<QLabel>(edit->parent())->isEnabled());
    }
  }
  EXPECT_GE(shipped, 22);
  EXPECT_THAT(log.Text(), Not(testing::HasSubstr("Script failure")));
}

TEST_F(Forms, TheAddressKeepsItsPortAndFollowsTheSslBox) {
  ASSERT_TRUE(Load("dav"));
  Show();
  EXPECT_EQ(QApplication::focusWidget(), Edit("fullurl"));
  EXPECT_EQ(Edit("fullurl")->text(), "");
  Type(Edit("fullurl"), "host/dav");
  EXPECT_EQ(Address(), "http://host:80/dav");
  Click(Find(form, "ssl"));
  EXPECT_EQ(Address(), "https://host:443/dav");
  Type(Edit("port"), "8443");
  EXPECT_EQ(Edit("fullurl")->text(), "host:8443/dav");

  for (const auto& [stored, edited] : {std::pair{"https://host/dav", "https://other/x"},
                                       {"https://host:444/dav", "https://other:444/x"}}) {
    Find<URLWidget>(form)->setUrl(stored);
    Type(Edit("fullurl"), "other/x");
    EXPECT_EQ(Address(), edited);
  }
}

TEST_F(Forms, AMemberChangesOnlyTheAccountAndBadInputIsNotLeft) {
  ASSERT_TRUE(Load("sftp"));
  Show("SFTP", true);
  EXPECT_TRUE(Edit("user")->isEnabled() && Edit("passphrase")->isEnabled());
  EXPECT_FALSE(Edit("fullurl")->isEnabled() || Edit("contimeout")->isEnabled());

  Show();
  Type(Edit("contimeout"), "5");
  AnswerNextModal([](QWidget* box) {
    EXPECT_EQ(Find<QLabel>(box, "message")->text(), "You can not use lower than 10");
    box->close();
  });
  Edit("user")->setFocus();
  EXPECT_EQ(window->focusWidget(), Edit("contimeout"));
  EXPECT_EQ(Edit("contimeout")->selectedText(), "5");
}

TEST_F(Forms, FaultyTemplatesAndScriptsAreReported) {
  const auto builds = [](const std::string& auths) {
    return AuthTemplate(nullptr, "", "", nullptr, nullptr)
        .FromJson(("{\"auths\":" + auths + "}").c_str());
  };
  const std::string group =
      R"("g": {"type": "group", "controls": {"t": {"type": "server_time_offset"}}})";
  EXPECT_FALSE(builds("{"));
  EXPECT_FALSE(AuthTemplate(nullptr, "", "", nullptr, nullptr).FromJson(nullptr));
  EXPECT_FALSE(builds(R"({"g": {"type": "group", "controls": {"c": 1}}})"));
  EXPECT_FALSE(builds("{" + group + R"(, "values": {"t": {"value_hours": "abc"}}})"));
  EXPECT_TRUE(builds(R"({"a": {"type": "javascript", "script": "throw 1"},
      "b": {"type": "javascript", "script": "function on_buttons_none() {} function on_x_y() {}"},
      "values": {"type": "javascript", "script": "function on_buttons_stored() {}"}})"));
  EXPECT_EQ(QString::fromStdString(log.Text()).count("Script failure"), 1);
  EXPECT_THAT(log.Text(), testing::HasSubstr("Script failure : on_buttons_none"));
}

TEST_F(Forms, WebDavConnectsOrSaysWhatToCheck) {
  test::Server plain(test::ServerKind::kApache), secure(test::ServerKind::kApache, {{"TLS", "1"}});
  const auto at = [&](int port) { Type(Edit("fullurl"), QString("127.0.0.1:%1/").arg(port)); };
  ASSERT_TRUE(Load("dav"));
  Show();
  Type(Edit("user"), test::kServerUser);
  Type(Edit("password"), "wrong");
  at(plain.port());
  EXPECT_EQ(Complaint(), "Connection failed: Please check login credentials again");
  at(test::FreePort());
  EXPECT_EQ(Complaint(), "Connection failed: Please check the server information");
  at(plain.port());
  Click(Find(form, "ssl"));
  EXPECT_EQ(Complaint(), "Connection failed: Please check the SSL information");
  at(secure.port());
  EXPECT_EQ(Complaint(), "Connection failed: Please check the connection information");

  Click(Find(form, "ssl_no_verify"));
  Click(Find(form, "saveuserpassword"));
  AnswerNextModal([](QWidget* prompt) { ClickButton(prompt, "Cancel"); });
  ClickButton(form, "OK");
  ASSERT_TRUE(form->isEnabled());
  AnswerNextModal([](QWidget* prompt) {
    Type(Find(prompt, "lineEdit_user"), test::kServerUser);
    Type(Find(prompt, "lineEdit_password"), test::kServerPassword);
    ClickButton(prompt, "OK");
  });
  ClickButton(form, "OK");
  const JsonObject result = Accepted();
  EXPECT_EQ(result["auths"]["values"]["user"].ToText(),
            R"({"id":"user","property":"account","value":"peer"})");
  EXPECT_EQ(result.TextAt("opts/values/proxy/value/type"), "No proxy");
}

TEST_F(Forms, ASecondFactorIsAskedForAndNotKept) {
  ASSERT_TRUE(Load("sftp"));
  const auto asking = std::make_shared<test::SecondFactorConnector>("123456");
  connector = asking;
  Show();
  const auto enter = [](const char* code, std::function<void()> then) {
    AnswerNextModal([=](QWidget* prompt) {
      EXPECT_EQ(Find<QLabel>(prompt, "label")->text(), "2FA Code");
      Type(Find(prompt, "lineEdit"), code);
      then();
      ClickButton(prompt, "OK");
    });
  };
  enter("wrong", [=] { enter("123456", [] {}); });
  ClickButton(form, "OK");
  EXPECT_FALSE(Accepted().Find("auths/values/passphrase"));
  EXPECT_EQ(asking->attempts, 3);

  connector = nullptr;
  Show();
  EXPECT_EQ(Complaint(), "Connection failed: Please check the connection information");
}

TEST_F(Forms, AnAttemptThatEndsAfterTheUserHasLeftIsNotReported) {
  ASSERT_TRUE(Load("sftp"));
  Show();
  emit form->rejected();
  emit form->accepted();
  EXPECT_THAT(outcomes, testing::ElementsAre(AERROR::AUTH_CANCEL));
}

TEST_F(Forms, AStoredProxyStaysUntilAnotherIsChosen) {
  ASSERT_TRUE(Load("sftp"));
  connector = std::make_shared<test::SecondFactorConnector>("");
  const char* const stored[] = {
      R"({"id":"proxy","value":{"host":"h","password":"p","port":1080,"type":"SOCKS5","user":"u"}})",
      R"({"id":"proxy","value":{"host":"h","port":80,"type":"HTTP without TUNNEL"}})",
      R"({"id":"proxy","value":{"type":"default"}})"};
  for (const char* proxy : stored) {
    description["opts"].Insert("values", JsonOf({{"proxy", JsonObject(proxy)}}));
    Show();
    ClickButton(form, "OK");
    EXPECT_EQ(Accepted()["opts"]["values"]["proxy"].ToText(), proxy);
  }
  Show();
  Click(Find(form, "proxy_button"));
  QWidget* page = Find(window.get(), "ProxySelectorContent");
  EXPECT_TRUE(Find<QAbstractButton>(page, "system")->isChecked());

  // One that the page can't offer is named there, and stays until something else is chosen.
  description["opts"].Insert("values", JsonOf({{"proxy", JsonObject(stored[1])}}));
  Show();
  Click(Find(form, "proxy_button"));
  page = Find(window.get(), "ProxySelectorContent");
  EXPECT_TRUE(Find<QLabel>(page, "other")->text().endsWith("HTTP without TUNNEL"));
  QDialogButtonBox* buttons = Find<QDialogButtonBox>(page);
  EXPECT_FALSE(buttons->button(QDialogButtonBox::Ok)->isEnabled());
  Click(Find(page, "system"));
  EXPECT_TRUE(buttons->button(QDialogButtonBox::Ok)->isEnabled());
  description["opts"].Insert("values", JsonOf({{"proxy", JsonObject(stored[2])}}));

  description.Remove("auths");  // As of a storage that signs in by the browser.
  Show();
  ClickButton(form, "OK");
  EXPECT_EQ(Accepted()["opts"]["values"]["proxy"].ToText(), stored[2]);
}

TEST_F(Forms, PicturesAndTheChosenProxy) {
  for (const auto& [type, title] : {std::pair{"ftp", "FTP"}, {"sftp", "SFTP"}, {"dav", "WebDAV"}}) {
    ASSERT_TRUE(Load(type));
    Show(title);
    window->resize(640, form->sizeHint().height() + 70);
    test::Photograph(window.get(), "forms", type);
  }
  window->resize(640, 480);
  Click(Find(form, "proxy_button"));
  ASSERT_TRUE(RunUntil([&] { return !form->isVisible(); }));
  QWidget* page = Find(window.get(), "ProxySelectorContent");
  Click(Find(page, "socks"));
  const int closed_port = test::FreePort();
  Type(Find(page, "address"), "127.0.0.1");
  Type(Find(page, "port"), QString::number(closed_port));
  Type(Find(page, "user"), "ann");
  test::Photograph(window.get(), "forms", "proxy");
  ClickButton(page, "OK");
  ASSERT_TRUE(RunUntil([&] { return !window->findChild<QWidget*>("ProxySelectorContent"); }));

  Type(Edit("fullurl"), "host");
  EXPECT_FALSE(Complaint().isEmpty());
  JsonObject options = JsonObject(form->ToJson())["opts"].Copy();
  QNetworkProxy proxy;
  ConnectionHelper::FillProxy(&proxy, options);
  EXPECT_EQ(proxy, QNetworkProxy(QNetworkProxy::Socks5Proxy, "127.0.0.1", closed_port, "ann"));
}

TEST(Dark, Forms) { test::RepeatInTheDark("Forms.Pictures*"); }

TEST(ConnectionHelper, ReadsWhatItCanOfAStoredProxy) {
  const std::pair<const char*, QNetworkProxy> cases[] = {
      {R"({"value": {"type": "SOCKS5", "host": "h", "port": 70000}})",
       {QNetworkProxy::Socks5Proxy, "h", 4464}},
      {R"({"value": {"type": "socks5", "host": "h"}})", QNetworkProxy::applicationProxy()},
      {R"({"value": {"type": "SOCKS5", "host": "h", "port": "80"}})",
       {QNetworkProxy::NoProxy, "h"}},
      {"{}", {QNetworkProxy::NoProxy}}};
  for (const auto& [stored, expected] : cases) {
    JsonObject options = JsonOf({{"values", JsonOf({{"proxy", JsonObject(stored)}})}});
    QNetworkProxy proxy;
    ConnectionHelper::FillProxy(&proxy, options);
    EXPECT_TRUE(proxy.type() == expected.type() && proxy.hostName() == expected.hostName() &&
                proxy.port() == expected.port())
        << stored;
  }

  QNetworkProxy http(QNetworkProxy::HttpProxy, "h", 3128);
  JsonObject fields;
  ConnectionHelper::FillProxyTo(&http, fields);
  JsonObject groups(R"([{"data": [{"other": 1}, )" + fields.ToText() + "]}]");
  const auto nodes = ConnectionHelper::GetProxyNodes(groups);
  ASSERT_EQ(nodes.size(), 5u);
  EXPECT_EQ(nodes.at("proxy_type").ToText(), R"({"value":"HTTP with TUNNEL"})");
  EXPECT_EQ(nodes.at("proxy_port").ToText(), R"({"value":"3128"})");
}

}  // namespace
