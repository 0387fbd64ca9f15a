#include "widgets/pages/flat_base.h"

#include <QAbstractButton>
#include <QEvent>
#include <QPointer>

#include "widgets/controls/flat_button.h"
#include "widgets/kit/form.h"
#include "widgets/meta_types.h"
#include "widgets/ovui.h"
#include "widgets/pages/flat_tab.h"
#include "widgets/pages/page_stack.h"

namespace {

struct Ui_FlatBase {
  QHBoxLayout* title_layout;
  FlatButton* back;
  FlatTab* tab;
  QFrame* topline;
  QVBoxLayout* content_layout;
  QFrame* bottomline;
  QHBoxLayout* button_layout;
  QWidget* buttons;

  void setupUi(QWidget* window) {
    using namespace form;
    Begin(window, "FlatBase", {640, 480});
    window->setLocale(QLocale(QLocale::English, QLocale::UnitedStates));
    QFont font;
    font.setStyleStrategy(QFont::PreferAntialias);
    window->setFont(font);

    back = MakeIconButton("back", IsDarkMode() ? ":/ovui/sback_dark.png" : ":/ovui/sback.png", 18);
    title_layout = Row("title_layout", {back, Row("tab_layout", {tab = Make<FlatTab>("tab")})});
    title_layout->setContentsMargins(20, 15, 0, 0);
    topline = Divider("topline");
    topline->setMinimumHeight(10);
    content_layout = Column("content_layout", {});
    content_layout->setContentsMargins(1, 0, 1, 0);
    content_layout->setAlignment(Qt::AlignTop);
    bottomline = Divider("bottomline");
    bottomline->setFixedHeight(1);
    buttons = Fill(Make<QWidget>("buttons"), Row("buttons_layout", {}));
    buttons->layout()->setContentsMargins(20, 10, 20, 5);
    button_layout = Row("button_layout", {buttons});
    button_layout->setContentsMargins(0, 0, 0, 5);
    button_layout->setAlignment(Qt::AlignBottom);

    auto* column = Column("verticalLayout",
                          {title_layout, topline, content_layout, bottomline, button_layout}, 0);
    column->setStretchFactor(content_layout, 1);
    Fill(window, column, 0);
    retranslateUi();
  }

  void retranslateUi() { back->setAccessibleName(FlatBase::tr("Back")); }
};

}  // namespace

struct FlatBaseData : OVUIData, Ui_FlatBase {
  using OVUIData::OVUIData;

  PageStack* stack = nullptr;  // Of the tab that is shown.
};

FlatBase::FlatBase(QWidget* parent, FLATBASE_FLAG flags)
    : FlatBaseContent(flags, parent), data_(new FlatBaseData(this)) {
  d().setupUi(this);
  RegisterMetaTypes();
  ApplyFlags();
  connect(d().tab, &FlatTab::activate, data_, [this](auto* stack) { OnTabActivated(stack); });
  connect(d().back, &FlatButton::clicked, data_, [this] {
    // The host may have deleted the page; the user must still get out.
    const FlatBaseContent* page = GetCurrentPage();
    emit back(page ? page->GetBackAction() : FLATBASE_BACK_REJECT);
  });
  connect(this, &FlatBase::back, data_, [this](FLATBASE_BACK_ACTION action) {
    if (d().stack) d().stack->Back(action);
  });
  connect(this, &FlatBase::move, data_, [this](FlatBaseContent* next) {
    if (d().stack) d().stack->Push(next);
  });
}

FlatBaseData& FlatBase::d() const { return RecordOf<FlatBaseData>(data_); }

void FlatBase::ApplyFlags() {
  if (HasFlags(FLATBASE_COMPACT | FLATBASE_NO_HEADER)) {
    d().topline->hide();
    d().tab->hide();
    d().content_layout->setContentsMargins(1, 1, 1, 1);
    d().title_layout->setContentsMargins(0, 0, 0, 0);
  }
  if (HasFlags(FLATBASE_COMPACT) && !HasFlags(FLATBASE_BUTTONS))
    d().button_layout->setContentsMargins(0, 0, 0, 0);
  FollowPage();
}

// The buttons belong to the first page of a tab, and the back button to the others.
void FlatBase::FollowPage() {
  const bool first = !d().stack || d().stack->IsOnFirst();
  const bool back_from_first =
      HasFlags(FLATBASE_BACK_BUTTON) && !HasFlags(FLATBASE_COMPACT | FLATBASE_NO_HEADER);
  d().back->setVisible(!first || back_from_first);
  for (QWidget* footer : {static_cast<QWidget*>(d().bottomline), d().buttons})
    footer->setVisible(first && HasFlags(FLATBASE_BUTTONS));
}

QLayout* FlatBase::GetButtonLayout() const { return d().buttons->layout(); }

FlatBaseContent* FlatBase::GetCurrentPage() const {
  return d().stack ? d().stack->page() : nullptr;
}

void FlatBase::AddTabContent(FlatBaseContent* page, int minimum_width) {
  page->setContentsMargins(30, 20, 10, 15);
  auto* stack = new PageStack(page, HasFlags(FLATBASE_DIM), this);
  stack->hide();
  auto* button = qobject_cast<QAbstractButton*>(d().tab->AddTab(stack));
  if (minimum_width != -1) button->setMinimumWidth(minimum_width);

  connect(stack, &PageStack::changed, data_, [this, stack, button] {
    if (stack->page()) button->setText(stack->page()->windowTitle());
    FollowPage();
    emit titleChanged();
  });
  connect(stack, &PageStack::backFromFirst, data_,
          [this, stack](FLATBASE_BACK_ACTION action) { OnBackFromFirst(stack->page(), action); });
  connect(stack, &PageStack::closeui, this, &FlatBase::closeui);
  connect(this, &FlatBase::activated, page, &FlatBaseContent::activated);
  connect(this, &FlatBase::deactivated, page, &FlatBaseContent::deactivated);
  if (stack == d().stack) page->setFocus();
}

void FlatBase::OnTabActivated(QStackedWidget* obj) {
  if (QStackedWidget* former = std::exchange(d().stack, static_cast<PageStack*>(obj))) {
    d().content_layout->removeWidget(former);
    former->hide();
  }
  d().content_layout->addWidget(obj, 1);
  obj->show();
  FollowPage();
  obj->currentWidget()->setFocus(Qt::ActiveWindowFocusReason);
}

void FlatBase::OnBackFromFirst(FlatBaseContent* page, FLATBASE_BACK_ACTION action) {
  if (!HasFlags(FLATBASE_BACK_BUTTON)) return;
  const QPointer self(this);
  if (page) EndPage(page, action);
  if (self) EndPage(this, action);
}

void FlatBase::SetPage(int index, FLATBASE_BACK_ACTION action) {
  if (d().stack) d().stack->ReturnTo(index, action);
}

void FlatBase::paintEvent(QPaintEvent*) { form::PaintStyled(this); }

void FlatBase::changeEvent(QEvent* event) {
  if (event->type() == QEvent::LanguageChange) {
    d().retranslateUi();
    TranslateUI();
  }
  FlatBaseContent::changeEvent(event);
}
