#include "fileview/forms/auth_template.h"

#include <QApplication>
#include <QGroupBox>
#include <cstdlib>

#include "common/json_of.h"
#include "common/text.h"
#include "fileview/forms/connection_helper.h"
#include "fileview/forms/form_scripts.h"
#include "fileview/forms/proxy_selector.h"
#include "fileview/logger.h"
#include "widgets/controls/flat_button.h"
#include "widgets/controls/flat_dialog_buttons.h"
#include "widgets/kit/form.h"

namespace {

constexpr const char* kSections[] = {"auths", "opts"};

}  // namespace

AuthTemplate::AuthTemplate(std::shared_ptr<IProtocol_V2> connector, const char*, const char* title,
                           FlatUI* frame, QWidget* parent, bool team_member, Qt::WindowFlags)
    : FlatBaseContent(FLATBASE_NONE, parent),
      connector_(std::move(connector)),
      scripts_(std::make_unique<FormScripts>(this)),
      frame_(frame),
      team_member_(team_member) {
  using namespace form;
  Begin(this, "AuthTemplate", {472, 349});
  setLocale(QLocale(QLocale::English, QLocale::UnitedStates));
  setWindowTitle(QString::fromUtf8(title));
  auto* buttons = Make<FlatDialogButtons>("buttons");
  buttons->setStandardButtons(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
  outer_layout_ = Column(
      "verticalLayout_2",
      {Column("verticalLayout", {GrowingDown(20, 40), Row("horizontalLayout", {buttons})}, 0)});
  Fill(this, outer_layout_);

  connect(buttons, &QDialogButtonBox::accepted, this, &AuthTemplate::OnOK);
  connect(buttons, &QDialogButtonBox::rejected, this, &AuthTemplate::rejected);
  connect(this, &AuthTemplate::multi_factor_required, this, &AuthTemplate::OnMultiFactorRequired);
}

AuthTemplate::~AuthTemplate() = default;

void AuthTemplate::FreeBuffer(char* text) { free(text); }

bool AuthTemplate::FromJson(const char* json) try {
  FollowHostLogger();
  template_ = JsonObject(std::string(OrEmpty(json)));
  int index = 0;
  for (const char* section : kSections) {
    if (template_.HasObject(section)) index = BuildControls(this, template_[section], index);
  }
  if (template_.HasObject("auths")) outer_layout_->insertWidget(index, BuildNetworkGroup());
  TakeStoredProxy();
  scripts_->BindHooks();

  QWidget* previous = nullptr;
  for (const char* name : kSections) {
    if (!template_.HasObject(name)) continue;
    const JsonObject section = template_[name];
    BuildTabStops(section, previous);
    if (section.HasObject("values")) FillValues(section, section["values"]);
  }
  if (first_tab_stop_) {
    setFocusProxy(first_tab_stop_);  // A page window gives the focus to the page.
    first_tab_stop_->setFocus();
  }
  return true;
} catch (...) {
  return false;
}

bool AuthTemplate::DoAuth(IAuthCallback_V2* callback, bool show) {
  if (callback) {
    const WId window = callback->GetParent();
    if (QWidget* owner = window ? QWidget::find(window) : nullptr) setParent(owner);
    // Once: an attempt may succeed while the page that the user has left still slides away.
    const auto tell = [callback, told = std::make_shared<bool>()](AERROR outcome) {
      if (!std::exchange(*told, true)) callback->AuthComplete(outcome);
    };
    connect(this, &AuthTemplate::accepted, [tell] { tell(AERROR::SUCCESS); });
    connect(this, &AuthTemplate::rejected, [tell] { tell(AERROR::AUTH_CANCEL); });
  }
  if (auto* page = qobject_cast<FlatBaseContent*>(parent()); page && show) emit page->move(this);
  return true;
}

void AuthTemplate::TakeStoredProxy() {
  const auto stored = template_.Find("opts/values/proxy");
  if (stored && stored->IsObject()) {
    proxy_ = *stored;
  } else if (template_.HasObject("auths")) {
    QNetworkProxy proxy = QNetworkProxy::applicationProxy();
    proxy_ = ConnectionHelper::FillProxy(&proxy);
  }
}

QWidget* AuthTemplate::BuildNetworkGroup() {
  auto* button = form::Make<FlatButton>("proxy_button");
  button->setProperty("type", "link");
  button->setText(QApplication::tr("PROXY SETTINGS"));
  connect(button, &FlatButton::clicked, this, &AuthTemplate::OpenProxyPage);
  auto* box = new QGroupBox(QApplication::tr("NETWORK"), this);
  box->setFocusPolicy(Qt::NoFocus);
  return form::Fill(box, form::Row("network_layout", {button, form::GrowingRight(10, 10)}), 0);
}

void AuthTemplate::OpenProxyPage() {
  QNetworkProxy proxy;
  JsonObject options = JsonOf({{"values", JsonOf({{"proxy", proxy_}})}});
  ConnectionHelper::FillProxy(&proxy, options);
  const std::string kind = proxy_.TextAt("value/type");
  const bool use_system = kind == "default";
  const bool is_known =
      use_system || ConnectionHelper::FillProxy(&proxy).TextAt("value/type") == kind;
  if (!is_known) proxy = QNetworkProxy();
  // A child until a page window takes it; without one it would be nobody's.
  auto* page = new ProxySelectorContent(
      ShareRefObject<IProxySetting>(new ProxySettingProxy(use_system, proxy)),
      is_known ? "" : kind.c_str(), this);
  connect(page, &FlatBaseContent::accepted, this, [this, page] {
    QNetworkProxy chosen = *page->GetSelectedProxy();
    proxy_ = ConnectionHelper::FillProxy(&chosen);
  });
  emit move(page);
  if (page->parent() == this) page->hide();
}
