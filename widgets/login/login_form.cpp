#include "widgets/login/login_form.h"

#include <QCheckBox>
#include <QCoreApplication>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

#include "widgets/kit/form.h"

namespace {

constexpr char kProduct[] = "Tessara";

QString Text(const char* text) { return QCoreApplication::translate("OVLogin", text); }

// The images are the host's.
QPixmap ImageOf(const QString& provider) {
  const char* edition = QString(kProduct).toLower() == "harbex" ? "harbex" : "Tessara3";
  return QString(":/%1/Resources/sns_login_btn_%2.png").arg(edition, provider);
}

void DressSocialButtons(const std::array<QPushButton*, 4>& buttons) {
  const QPixmap model = ImageOf("google");
  const int width = 2 * buttons.front()->width();  // No layout has sized them yet.
  for (QPushButton* button : buttons) {
    const QString provider = button->objectName();
    const QString name = provider.left(1).toUpper() + provider.mid(1);
    const QPixmap image = ImageOf(provider);
    button->setAccessibleName(name);
    if (model.isNull() || image.isNull()) {
      button->setText(name);  // Else it would be a button that nobody can see.
      continue;
    }
    const QSize size(width, model.height() * width / model.width());
    button->setStyleSheet("QPushButton { background-color: transparent; border: 0px }");
    button->setIcon(image.scaled(size, Qt::KeepAspectRatio, Qt::SmoothTransformation));
    button->setIconSize(size);
    button->setFixedHeight(size.height());
  }
}

QLabel* MakeNotice() {
  QLabel* notice = form::PlainLabel("pvx_notice");
  notice->setStyleSheet("color: rgb(255, 0, 0);\nline-height: 150%;");
  notice->setLocale(QLocale(QLocale::Korean, QLocale::SouthKorea));
  notice->setText(
      "초기 비밀번호 안내\n"
      "보안을 위해 초기 비밀번호는 임의의 값으로 자동 설정됩니다.\n"
      "개인 설정 페이지에서 서비스 비밀번호를 변경한 후 사용해 주세요.");
  return notice;
}

}  // namespace

void Ui_OVLogin::setupUi(QWidget* page) {
  using namespace form;
  Begin(page, "OVLogin", {702, 517});
  logo_gif = Make<QLabel>("logo_gif");
  logo_gif->setMaximumSize(64, 64);
  logo = Make<QLabel>("logo");
  logo->setMinimumHeight(64);
  logo->setAlignment(Qt::AlignCenter);
  // Its image follows its size, so its size must not follow its image.
  logo->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
  logo_row = Row("horizontalLayout_3", {Gap(20, 20), logo_gif, logo});

  email = Make<QLineEdit>("email");
  email->setMaxLength(128);
  email->setMinimumWidth(260);
  password = Make<QLineEdit>("password");
  password->setEchoMode(QLineEdit::Password);
  remember = Make<QCheckBox>("remember");
  login = Make<QPushButton>("login");
  login->setAutoDefault(true);
  login->setDefault(true);
  label = Make<QLabel>("label");
  label->setAlignment(Qt::AlignCenter);
  label->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Preferred);
  social = {Make<QPushButton>("facebook", page), Make<QPushButton>("twitter", page),
            Make<QPushButton>("google", page), Make<QPushButton>("apple", page)};
  DressSocialButtons(social);

  // These three are for the host to show.
  QLabel* message = PlainLabel("messageLabel");
  cancelButton = Make<QPushButton>("cancelButton");
  cancelButton->setMinimumWidth(80);
  QLabel* notice = MakeNotice();

  auto* column = Column(
      "verticalLayout_2",
      {logo_row, Gap(0, 20), Column("verticalLayout", {email, password, remember, login}, 15),
       Row("or_layout", {Divider("line"), label, Divider("line_2")}),
       Column("third_party_layout", {social[0], social[1], social[2], social[3]}),
       Row("message_layout", {message, GrowingRight(0), cancelButton}), GrowingDown()});
  auto* centred = Row("horizontalLayout", {GrowingRight(), column, GrowingRight()});
  centred->setStretch(0, 1);
  centred->setStretch(2, 1);
  Fill(page,
       Column("verticalLayout_5", {centred, Column("notice_pavonix", {GrowingDown(), notice})}));
  for (QWidget* hidden : std::initializer_list<QWidget*>{message, cancelButton, notice})
    hidden->hide();

  QWidget* before = login;
  for (QPushButton* button : social) QWidget::setTabOrder(std::exchange(before, button), button);
  retranslateUi();
}

void Ui_OVLogin::retranslateUi() {
  email->setPlaceholderText(Text("Email"));
  email->setAccessibleName(Text("Email"));
  password->setPlaceholderText(Text("Password"));
  password->setAccessibleName(Text("Password"));
  remember->setText(Text("Keep me logged in"));
  login->setText(Text("Login"));
  label->setText(Text("OR"));
  cancelButton->setText(Text("Cancel"));
}
