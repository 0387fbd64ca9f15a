// What follows OK: the secrets that the form doesn't keep, the attempt, and its outcome.
#include <QApplication>
#include <QThreadPool>

#include "common/json_of.h"
#include "common/protocol_call.h"
#include "fileview/connector/protocol_dll.h"
#include "fileview/forms/auth_template.h"
#include "fileview/logger.h"
#include "widgets/dialogs/message_box.h"
#include "widgets/dialogs/prompts.h"
#include "widgets/frame/flat_ui.h"
#include "widgets/kit/gui_thread.h"

namespace {

// Answers as the form does. The connector keeps the pointer, and outlives the form.
class NoFresherCredentials final : public IProtocolAuth {
  char* ValidateCredential(IProtocol_V2*, const char*) override { return nullptr; }
  void FreeBuffer(char* text) override { free(text); }
} no_fresher_credentials;

// Without "auths" the connector only gets its options.
AERROR Attempt(IProtocol_V2* connector, const JsonObject& settings) {
  const auto sign_in = settings.Find("auths");
  if (!connector) return sign_in ? AERROR::FAILED : AERROR::SUCCESS;
  return CallProtocol(*connector, nullptr, [&](char**) {
    if (const auto options = settings.Find("opts"))
      connector->SetOpt("option_fields", options->ToText().c_str());
    if (LogEnabled(LOGLEVEL::VERBOSE)) connector->SetOpt("verbose", "on");
    return sign_in ? connector->Connect(&no_fresher_credentials, sign_in->ToText().c_str())
                   : AERROR::SUCCESS;
  });
}

QString AdviceFor(AERROR failure) {
  switch (failure) {
    case AERROR::ACCESS_VIOLATION:
    case AERROR::ACCESS_DENIED:
      return QApplication::tr("Please check login credentials again");
    case AERROR::SERVER_NOT_FOUND:
      return QApplication::tr("Please check the server information");
    case AERROR::SOCK_SSL_HANDSHAKE_FAILED:
      return QApplication::tr("Please check the SSL information");
    default:
      return QApplication::tr("Please check the connection information");
  }
}

}  // namespace

JsonObject AuthTemplate::CollectSection(const char* name) {
  JsonObject values = JsonObject::GetEmptyObject();
  for (const auto& [id, value] : CollectValues(std::as_const(template_)[name]))
    values.Insert(id.c_str(), value);
  return JsonOf({{"values", values}});
}

void AuthTemplate::SetSignInValue(const std::string& name, const std::string& value,
                                  const char* property) {
  if (name.empty()) return;
  JsonObject entry = JsonOf({{"id", name}, {"value", value}});
  if (*property) entry.Insert("property", property);
  result_["auths"]["values"].Insert(name.c_str(), entry);
}

void AuthTemplate::OnOK() {
  setEnabled(false);
  result_ = JsonObject();
  const QPointer self(this);
  if (template_.Find("auths")) result_.Insert("auths", CollectSection("auths"));
  if (AskForUnsavedSecrets()) return ConnectThread();
  if (self) setEnabled(true);
}

// A prompt counts as cancelled when the form is deleted under it.
bool AuthTemplate::AskForUnsavedSecrets() {
  if (!result_.BoolAt("auths/values/saveuserpassword/value", true)) {
    std::string account, password, typed_account, typed_password;
    QString account_label, password_label;
    GetAccountPwdKeyLabel(template_["auths"], account, account_label, password, password_label);
    if (!OVUserPassword::Retrieve(this, account_label, password_label, typed_account,
                                  typed_password))
      return false;
    SetSignInValue(account, typed_account, "account");
    SetSignInValue(password, typed_password, "password");
  }
  if (!result_.BoolAt("auths/values/savepassphrase/value", true)) {
    std::string passphrase;
    if (!OVPassphrase::Retrieve(this, {}, {}, passphrase)) return false;
    SetSignInValue("passphrase", passphrase);
  }
  return true;
}

void AuthTemplate::ConnectThread() {
  FollowHostLogger();
  if (template_.Find("opts")) result_.Insert("opts", CollectSection("opts"));
  if (proxy_.IsValid()) result_["opts"]["values"].Insert("proxy", proxy_);

  const auto attempt = [form = QPointer(this), connector = connector_, settings = result_] {
    const AERROR result = Attempt(connector.get(), settings);
    PostTo(form, [result](AuthTemplate& page) { page.OnAttemptEnded(result); });
  };
  if (frame_) {
    frame_->run(QThreadPool::globalInstance(), attempt);
  } else {
    QThreadPool::globalInstance()->start(attempt);
  }
}

void AuthTemplate::OnAttemptEnded(AERROR result) {
  if (result == AERROR::SUCCESS) {
    // The code is good only once.
    if (std::exchange(code_given_, false)) result_["auths"]["values"].Remove("passphrase");
    emit accepted();
  } else if (result == AERROR::MULTI_FACTOR_REQUIRED) {
    emit multi_factor_required();
  } else {
    const QPointer self(this);
    ShowError(QApplication::tr("Connection failed"), AdviceFor(result));
    if (self) setEnabled(true);
  }
}

void AuthTemplate::ShowError(QString title, QString message) {
  OVMessageBox::Error(title, message, QDialogButtonBox::Ok, nullptr);
}

void AuthTemplate::OnMultiFactorRequired() {
  const QPointer self(this);
  std::string code;
  if (OVPassphrase::Retrieve(this, tr("Authentication"), tr("2FA Code"), code)) {
    code_given_ = true;
    SetSignInValue("passphrase", code);
    ConnectThread();
  } else if (self) {
    setEnabled(true);
  }
}
