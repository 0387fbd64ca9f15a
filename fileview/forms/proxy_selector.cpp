#include "fileview/forms/proxy_selector.h"

#include <QButtonGroup>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QRegExpValidator>

#include "widgets/controls/flat_dialog_buttons.h"
#include "widgets/kit/form.h"

namespace {

struct ProxySelectorContentData : OVUIData {
  using OVUIData::OVUIData;

  void setupUi(QWidget* page) {
    using namespace form;
    const auto tr = [](const char* text) { return ProxySelectorContent::tr(text); };
    const auto kind = [&](const char* name, const char* text, QNetworkProxy::ProxyType type) {
      auto* button = Make<QRadioButton>(name, tr(text));
      kinds.addButton(button, type);
      return button;
    };
    auto* rows = new QFormLayout;
    const auto field = [&](const char* name, const char* label) {
      auto* edit = Make<QLineEdit>(name);
      rows->addRow(tr(label), edit);
      return edit;
    };

    Begin(page, "ProxySelectorContent", {472, 349});
    other = PlainLabel("other");
    other->setWordWrap(true);
    address = field("address", "Address");
    port = field("port", "Port");
    port->setValidator(new QRegExpValidator(QRegExp("[0-9]{0,5}"), port));
    user = field("user", "User");
    password = field("password", "Password");
    password->setEchoMode(QLineEdit::Password);
    server = Fill(Make<QWidget>("server"), rows);
    buttons = Make<FlatDialogButtons>("buttons");
    buttons->setStandardButtons(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    Fill(page,
         Column("verticalLayout",
                {other, kind("system", "Use system proxy settings", QNetworkProxy::DefaultProxy),
                 kind("none", "No proxy", QNetworkProxy::NoProxy),
                 kind("http", "HTTP proxy", QNetworkProxy::HttpProxy),
                 kind("socks", "SOCKS 5 proxy", QNetworkProxy::Socks5Proxy), server, GrowingDown(),
                 buttons},
                10),
         20);
  }

  void FollowFields() {
    const bool has_kind = kinds.checkedButton();
    const auto type = has_kind ? static_cast<QNetworkProxy::ProxyType>(kinds.checkedId())
                               : QNetworkProxy::NoProxy;
    const bool has_server = type == QNetworkProxy::HttpProxy || type == QNetworkProxy::Socks5Proxy;
    chosen = has_server ? QNetworkProxy(type, address->text().trimmed(), port->text().toUShort(),
                                        user->text(), password->text())
                        : QNetworkProxy(type);
    server->setEnabled(has_server);
    buttons->button(QDialogButtonBox::Ok)
        ->setEnabled(has_kind &&
                     (!has_server || (!chosen.hostName().isEmpty() && chosen.port() != 0)));
  }

  QLabel* other;
  QButtonGroup kinds;  // By proxy type.
  QWidget* server;
  QLineEdit *address, *port, *user, *password;
  FlatDialogButtons* buttons;
  QNetworkProxy chosen;
};

}  // namespace

ProxySelectorContent::ProxySelectorContent(std::shared_ptr<IProxySetting> setting,
                                           const QString& other_kind, QWidget* parent)
    : FlatBaseContent(FLATBASE_NONE, parent), data_(new ProxySelectorContentData(this)) {
  auto& d = RecordOf<ProxySelectorContentData>(data_);
  d.setupUi(this);
  setWindowTitle(tr("PROXY SETTINGS"));

  setting->Load();
  QAbstractButton* kind = setting->GetUseSystem() ? nullptr : d.kinds.button(setting->GetType());
  d.other->setText(tr("This connection uses another kind of proxy: %1").arg(other_kind));
  d.other->setVisible(!other_kind.isEmpty());
  if (other_kind.isEmpty())
    (kind ? kind : d.kinds.button(QNetworkProxy::DefaultProxy))->setChecked(true);
  d.address->setText(setting->GetAddress().c_str());
  if (setting->GetPort() != 0) d.port->setText(QString::number(setting->GetPort()));
  d.user->setText(setting->GetUser().c_str());
  d.password->setText(setting->GetPassword().c_str());
  d.FollowFields();

  const auto follow = [&d] { d.FollowFields(); };
  connect(&d.kinds, &QButtonGroup::idToggled, data_, follow);
  for (QLineEdit* edit : {d.address, d.port, d.user, d.password})
    connect(edit, &QLineEdit::textChanged, data_, follow);
  connect(d.buttons, &QDialogButtonBox::accepted, this, &FlatBaseContent::accepted);
  connect(d.buttons, &QDialogButtonBox::rejected, this, &FlatBaseContent::rejected);
}

const QNetworkProxy* ProxySelectorContent::GetSelectedProxy() const {
  return &RecordOf<ProxySelectorContentData>(data_).chosen;
}
