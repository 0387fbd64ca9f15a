#include "widgets/dialogs/message_box.h"

#include <QApplication>
#include <QLabel>
#include <QPushButton>
#include <QStyle>
#include <QTextBrowser>

#include "widgets/controls/flat_dialog_buttons.h"
#include "widgets/kit/form.h"
#include "widgets/kit/gui_thread.h"

namespace {

constexpr int kIconSide = 32;

// The application's class lives in a library above this one, so it is asked by name.
QWidget* MainObject() {
  QWidget* main = nullptr;
  if (qApp->inherits("TSApplication"))
    QMetaObject::invokeMethod(qApp, "GetMainObject", Q_RETURN_ARG(QWidget*, main));
  return main;
}

int Run(QStyle::StandardPixmap icon, const QString& title, const QString& text,
        OVMessageBox::Buttons buttons, QWidget* parent) {
  auto* box = new OVMessageBox(parent ? parent : MainObject());
  box->SetMessage(title, text);
  box->SetIcon(QApplication::style()->standardIcon(icon).pixmap(kIconSide, kIconSide));
  box->SetButtons(buttons);
  return RunDialog(box);
}

}  // namespace

struct OVMessageBoxData : OVUIData {
  using OVUIData::OVUIData;

  void setupUi(QDialog* box) {
    using namespace form;
    Begin(box, "OVMessageBox", {455, 175});
    box->setWindowTitle("OVMessageBox");
    box->setWindowModality(Qt::ApplicationModal);

    icon = IconLabel("icon", kIconSide);
    icon->setAlignment(Qt::AlignLeft | Qt::AlignTop);
    iconlayout = Column("iconlayout", {icon, GrowingDown()});
    iconlayout->setSizeConstraint(QLayout::SetFixedSize);
    message = Make<QLabel>("message");
    message->setOpenExternalLinks(true);
    message->setWordWrap(true);
    message->setMinimumWidth(360);
    auto* first_row = Row("m", {iconlayout, message}, 0);
    first_row->setStretchFactor(message, 1);

    buttons = Make<FlatDialogButtons>("buttons");
    buttons->setStandardButtons(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    auto* button_row = Row("horizontalLayout_2", {buttons});
    button_row->setContentsMargins(0, 20, 0, 0);

    detail = Make<QTextBrowser>("detail");
    detail->setAutoFormatting(QTextEdit::AutoAll);
    detail->setTextInteractionFlags(Qt::TextBrowserInteraction | Qt::TextSelectableByKeyboard);
    detail->setOpenExternalLinks(true);
    detaillayout = Column("detaillayout", {detail});

    auto* rows = Column("verticalLayout",
                        {first_row, Row("horizontalLayout", {}), button_row, detaillayout});
    rows->setStretchFactor(detaillayout, 1);
    Fill(box, Column("verticalLayout_2", {rows}));
  }

  void retranslateUi() {
    if (detail_button) detail_button->setText(OVMessageBox::tr("Detail").toUpper());
  }

  QVBoxLayout* iconlayout;
  QLabel* icon;
  QLabel* message;
  FlatDialogButtons* buttons;
  QVBoxLayout* detaillayout;
  QTextBrowser* detail;
  QPushButton* detail_button = nullptr;
};

int OVMessageBox::Message(QString title, QString text, Buttons buttons, QWidget* parent) {
  return Run(QStyle::SP_MessageBoxInformation, title, text, buttons, parent);
}

int OVMessageBox::Warning(QString title, QString text, Buttons buttons, QWidget* parent) {
  return Run(QStyle::SP_MessageBoxWarning, title, text, buttons, parent);
}

int OVMessageBox::Error(QString title, QString text, Buttons buttons, QWidget* parent) {
  return Run(QStyle::SP_MessageBoxCritical, title, text, buttons, parent);
}

int OVMessageBox::Question(QString title, QString text, Buttons buttons, QWidget* parent) {
  return Run(QStyle::SP_MessageBoxQuestion, title, text, buttons, parent);
}

int OVMessageBox::Message(const char* title, const char* text, Buttons buttons, QWidget* parent) {
  return Message(QString(title), QString(text), buttons, parent);
}

int OVMessageBox::Warning(const char* title, const char* text, Buttons buttons, QWidget* parent) {
  return Warning(QString(title), QString(text), buttons, parent);
}

int OVMessageBox::Error(const char* title, const char* text, Buttons buttons, QWidget* parent) {
  return Error(QString(title), QString(text), buttons, parent);
}

int OVMessageBox::Question(const char* title, const char* text, Buttons buttons, QWidget* parent) {
  return Question(QString(title), QString(text), buttons, parent);
}

OVMessageBox::OVMessageBox(QWidget* parent)
    : QDialog(parent, Qt::Dialog | Qt::WindowTitleHint | Qt::WindowSystemMenuHint |
                          Qt::CustomizeWindowHint | Qt::WindowCloseButtonHint),
      data_(new OVMessageBoxData(this)) {
  d().setupUi(this);
  d().detail->hide();
  d().icon->hide();
  connect(d().buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
  connect(d().buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
  connect(d().buttons, &QDialogButtonBox::clicked, data_, [this](QAbstractButton* button) {
    const auto standard = d().buttons->standardButton(button);
    setResult(standard == QDialogButtonBox::NoButton ? -1 : static_cast<int>(standard));
  });
}

OVMessageBoxData& OVMessageBox::d() const { return RecordOf<OVMessageBoxData>(data_); }

void OVMessageBox::SetMessage(QString title, QString text, QString detail) {
  setWindowTitle(title);
  d().message->setText(text);
  if (!detail.isEmpty()) d().detail->setHtml(detail);
  if (!detail.isEmpty() && !d().detail_button) {
    d().detail_button = d().buttons->addButton(tr("Detail"), QDialogButtonBox::ApplyRole);
    connect(d().detail_button, &QPushButton::clicked, this, &OVMessageBox::ExpandDetail);
  }
  adjustSize();
}

void OVMessageBox::SetMessage(const char* title, const char* text, const char* detail) {
  SetMessage(QString(title), QString(text), QString(detail));
}

void OVMessageBox::SetIcon(QPixmap icon) {
  d().icon->setVisible(!icon.isNull());
  d().iconlayout->setContentsMargins(0, 0, icon.isNull() ? 0 : 10, 0);
  d().icon->setPixmap(icon);
  adjustSize();
}

void OVMessageBox::SetButtons(Buttons buttons) { d().buttons->setStandardButtons(buttons); }

void OVMessageBox::ExpandDetail() {
  d().detaillayout->setContentsMargins(0, 10, 0, 0);
  d().detail->show();
  if (d().detail_button) d().detail_button->setEnabled(false);
  adjustSize();
}

void OVMessageBox::changeEvent(QEvent* event) {
  if (event->type() == QEvent::LanguageChange) {
    d().retranslateUi();
    TranslateUI();
  }
  QDialog::changeEvent(event);
}
