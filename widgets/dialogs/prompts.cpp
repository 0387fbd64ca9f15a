#include "widgets/dialogs/prompts.h"

#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>

#include "widgets/controls/flat_dialog_buttons.h"
#include "widgets/kit/form.h"
#include "widgets/kit/gui_thread.h"

namespace {

struct OVPassphraseData : OVUIData {
  using OVUIData::OVUIData;

  QLineEdit* lineEdit;
};

struct OVUserPwdData : OVUIData {
  using OVUIData::OVUIData;

  QLineEdit* lineEdit_user;
  QLineEdit* lineEdit_password;
};

QGridLayout* Grid(const char* name) {
  auto* grid = form::Make<QGridLayout>(name);
  grid->setSpacing(form::kSpacing);
  return grid;
}

QLineEdit* AddField(QGridLayout* fields, const char* label_name, const QString& text,
                    const char* name, QLineEdit::EchoMode echo) {
  QLabel* label = form::PlainLabel(label_name);
  label->setText(text);
  auto* edit = form::Make<QLineEdit>(name);
  edit->setEchoMode(echo);
  edit->setAccessibleName(text);
  const int row = fields->count() / 2;
  fields->addWidget(label, row, 0);
  fields->addWidget(edit, row, 1);
  return edit;
}

// Puts Ok and Cancel below the fields.
void Complete(QDialog* prompt, QGridLayout* fields) {
  auto* buttons = form::Make<FlatDialogButtons>("buttonBox");
  buttons->setStandardButtons(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
  QObject::connect(buttons, &QDialogButtonBox::accepted, prompt, &QDialog::accept);
  QObject::connect(buttons, &QDialogButtonBox::rejected, prompt, &QDialog::reject);

  QGridLayout* outer = Grid("gridLayout_2");
  fields->setContentsMargins(0, 0, 0, 10);
  outer->addLayout(fields, 0, 0);
  outer->addItem(form::GrowingDown(20, 40), 1, 0);
  outer->addWidget(buttons, 2, 0);
  form::Fill(prompt, outer);
  fields->itemAtPosition(0, 1)->widget()->setFocus();
}

QString Or(const QString& text, const QString& usual) { return text.isEmpty() ? usual : text; }

}  // namespace

bool OVPassphrase::Retrieve(QWidget* parent, QString title, QString text, std::string& passphrase) {
  return RunDialog(new OVPassphrase(title, text, parent),
                   [&](OVPassphrase& prompt) { passphrase = prompt.passphrase().toStdString(); });
}

OVPassphrase::OVPassphrase(QString title, QString text, QWidget* parent)
    : QDialog(parent), data_(new OVPassphraseData(this)) {
  form::Begin(this, "OVPassphrase", {284, 75});
  setWindowTitle(Or(title, tr("Passphrase")));
  QGridLayout* fields = Grid("gridLayout");
  RecordOf<OVPassphraseData>(data_).lineEdit =
      AddField(fields, "label", Or(text, tr("Passphrase")), "lineEdit", QLineEdit::Password);
  Complete(this, fields);
}

QString OVPassphrase::passphrase() const {
  return RecordOf<OVPassphraseData>(data_).lineEdit->text();
}

bool OVUserPassword::Retrieve(QWidget* parent, QString user_label, QString password_label,
                              std::string& user, std::string& password) {
  return RunDialog(new OVUserPassword(user_label, password_label, parent),
                   [&](OVUserPassword& prompt) {
                     user = prompt.user().toStdString();
                     password = prompt.password().toStdString();
                   });
}

OVUserPassword::OVUserPassword(QString user_label, QString password_label, QWidget* parent)
    : QDialog(parent), data_(new OVUserPwdData(this)) {
  auto& d = RecordOf<OVUserPwdData>(data_);
  form::Begin(this, "OVUserPassword", {282, 101});
  setWindowTitle(tr("Authentication Information"));
  QGridLayout* fields = Grid("gridLayout");
  d.lineEdit_user = AddField(fields, "label_user", Or(user_label, tr("User")), "lineEdit_user",
                             QLineEdit::Normal);
  d.lineEdit_password = AddField(fields, "label_password", Or(password_label, tr("Password")),
                                 "lineEdit_password", QLineEdit::Password);
  Complete(this, fields);
}

QString OVUserPassword::user() const {
  return RecordOf<OVUserPwdData>(data_).lineEdit_user->text();
}

QString OVUserPassword::password() const {
  return RecordOf<OVUserPwdData>(data_).lineEdit_password->text();
}
