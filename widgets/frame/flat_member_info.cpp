#include "widgets/frame/flat_member_info.h"

#include <QEvent>
#include <QLabel>

#include "widgets/controls/flat_button.h"
#include "widgets/kit/form.h"

namespace {

struct FlatMemberInfoData : OVUIData {
  using OVUIData::OVUIData;

  void setupUi(QWidget* widget) {
    using namespace form;
    Begin(widget, "FlatMemberInfo", {160, 32});
    widget->setSizePolicy(QSizePolicy::Maximum, QSizePolicy::Preferred);
    memberinfo = PlainLabel("memberinfo");
    openusermenu = MakeIconButton("openusermenu", ":/ovui/down.png", 16);
    Fill(widget, Row("horizontalLayout", {memberinfo, Gap(10, 0), openusermenu}, 0));
    widget->layout()->setContentsMargins(16, 0, 8, 0);
    retranslateUi();
  }

  void retranslateUi() { openusermenu->setAccessibleName(FlatMemberInfo::tr("Account")); }

  QLabel* memberinfo;
  FlatButton* openusermenu;
};

}  // namespace

FlatMemberInfo::FlatMemberInfo(QWidget* parent)
    : QWidget(parent), data_(new FlatMemberInfoData(this)) {
  RecordOf<FlatMemberInfoData>(data_).setupUi(this);
}

void FlatMemberInfo::SetMemberInfo(QString text) {
  RecordOf<FlatMemberInfoData>(data_).memberinfo->setText(text);
}

void FlatMemberInfo::SetMenu(QMenu* menu) {
  RecordOf<FlatMemberInfoData>(data_).openusermenu->setMenu(menu);
}

void FlatMemberInfo::paintEvent(QPaintEvent*) { form::PaintStyled(this); }

void FlatMemberInfo::changeEvent(QEvent* event) {
  if (event->type() == QEvent::LanguageChange) {
    RecordOf<FlatMemberInfoData>(data_).retranslateUi();
    TranslateUI();
  }
  QWidget::changeEvent(event);
}
