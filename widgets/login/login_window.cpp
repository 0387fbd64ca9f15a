#include "widgets/login/login_window.h"

#include <QApplication>
#include <QDesktopServices>
#include <QUrl>

#include "widgets/controls/flat_button.h"
#include "widgets/kit/form.h"

namespace {

struct OVLoginButtonsData : OVUIData {
  using OVUIData::OVUIData;

  QVBoxLayout* infolayout = form::Column("infolayout", {});
  QVBoxLayout* settinglayout = form::Column("settinglayout", {});
};

struct OVLoginBaseData : OVUIData {
  using OVUIData::OVUIData;

  OVLoginButtons* strip = nullptr;
};

FlatButton* AddTo(QVBoxLayout* column, Qt::Alignment side, const QString& text) {
  auto* button = new FlatButton;
  button->setObjectName(text.toLower().replace(' ', '_'));
  button->setText(text);
  button->setCursor(Qt::PointingHandCursor);
  column->addWidget(button, 0, side | Qt::AlignTop);
  return button;
}

}  // namespace

OVLoginButtons::OVLoginButtons(QWidget* parent)
    : QWidget(parent), data_(new OVLoginButtonsData(this)) {
  using namespace form;
  auto& d = RecordOf<OVLoginButtonsData>(data_);
  Begin(this, "OVLoginButtons", {909, 74});
  Fill(this, Row("horizontalLayout_2",
                 {Row("horizontalLayout", {d.infolayout, GrowingRight(), d.settinglayout})}));
}

FlatButton* OVLoginButtons::AddLinkButton(QString text, QString url) {
  FlatButton* button = AddTo(RecordOf<OVLoginButtonsData>(data_).infolayout, Qt::AlignLeft, text);
  connect(button, &FlatButton::clicked, button,
          [url] { QDesktopServices::openUrl(QUrl(url, QUrl::TolerantMode)); });
  return button;
}

FlatButton* OVLoginButtons::AddButton(QString text) {
  return AddTo(RecordOf<OVLoginButtonsData>(data_).settinglayout, Qt::AlignRight, text);
}

OVLoginBase::OVLoginBase(QWidget* parent)
    : FlatBase(parent, FLATBASE_COMPACT | FLATBASE_BUTTONS), data_(new OVLoginBaseData(this)) {
  OVLoginBase::TranslateUI();
  setFocusPolicy(Qt::NoFocus);
  auto* strip = new OVLoginButtons(this);
  RecordOf<OVLoginBaseData>(data_).strip = strip;
  GetButtonLayout()->addWidget(strip);
}

void OVLoginBase::TranslateUI() { setWindowTitle(QApplication::tr("LOGIN")); }

FlatButton* OVLoginBase::AddLinkButton(QString text, QString url) {
  return RecordOf<OVLoginBaseData>(data_).strip->AddLinkButton(text, url);
}

FlatButton* OVLoginBase::AddButton(QString text) {
  return RecordOf<OVLoginBaseData>(data_).strip->AddButton(text);
}
