#include "widgets/frame/flat_menu_bar.h"

#include <QEvent>
#include <QLabel>
#include <QLineEdit>

#include "widgets/controls/flat_button.h"
#include "widgets/controls/flat_loading.h"
#include "widgets/frame/flat_member_info.h"
#include "widgets/kit/form.h"

struct FlatMenuBarData : OVUIData {
  using OVUIData::OVUIData;

  void setupUi(QWidget* bar) {
    using namespace form;
    Begin(bar, "FlatMenuBar", {1024, FlatMenuBar::kHeight});
    bar->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    bar->setAutoFillBackground(true);

    callmenu = MakeIconButton("callmenu", ":/ovui/menu.png", 32);
    loading = Make<FlatLoading>("loading");
    loading->setFixedSize(32, 32);
    loading->setFrameShape(QFrame::NoFrame);
    loading->setFocusPolicy(Qt::NoFocus);
    menu_notify = Make<QLabel>("menu_notify");
    searchform = Make<QLineEdit>("searchform");
    searchform->setFocusPolicy(Qt::ClickFocus);
    searchform->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    search = MakeIconButton("search", ":/ovui/search.png", 18);
    help = MakeIconButton("help", ":/ovui/help.png", 18);
    const auto host_slot = [](const char* name) {
      return Fill(Make<QWidget>(name), Row("slot_layout", {}), 0);
    };

    Fill(
        bar,
        Row("horizontalLayout",
            {Gap(9, FlatMenuBar::kHeight), callmenu, Make<FlatMemberInfo>("memberinfo"), Gap(10, 0),
             loading, Gap(20, 0), host_slot("menu_custom"), GrowingRight(), menu_notify, Gap(20, 0),
             searchform, Gap(10, 0), search, host_slot("button_custom"), help, Gap(9, 0)},
            0),
        0);
    retranslateUi();
  }

  void retranslateUi() {
    searchform->setPlaceholderText(FlatMenuBar::tr("Search"));
    search->setAccessibleName(FlatMenuBar::tr("Search"));
    callmenu->setAccessibleName(FlatMenuBar::tr("Menu"));
    help->setAccessibleName(FlatMenuBar::tr("Help"));
  }

  FlatButton* callmenu;
  FlatLoading* loading;
  QLabel* menu_notify;
  QLineEdit* searchform;
  FlatButton* search;
  FlatButton* help;
};

FlatMenuBar::FlatMenuBar(QWidget* parent) : QWidget(parent), data_(new FlatMenuBarData(this)) {
  d().setupUi(this);
  d().menu_notify->hide();
  d().loading->Initialize();
  d().loading->MakeTransparent();
  connect(d().help, &FlatButton::clicked, this, &FlatMenuBar::help);
}

FlatMenuBarData& FlatMenuBar::d() const { return RecordOf<FlatMenuBarData>(data_); }

void FlatMenuBar::SetNotifyMessage(QString text) {
  d().menu_notify->setText(text);
  d().menu_notify->show();
}

void FlatMenuBar::HideNotifyMessage() { d().menu_notify->hide(); }

void FlatMenuBar::SetLoading() { d().loading->Ref(); }

void FlatMenuBar::ReleaseLoading() { d().loading->Rel(); }

void FlatMenuBar::paintEvent(QPaintEvent*) { form::PaintStyled(this); }

void FlatMenuBar::changeEvent(QEvent* event) {
  if (event->type() == QEvent::LanguageChange) {
    d().retranslateUi();
    TranslateUI();
  }
  QWidget::changeEvent(event);
}
