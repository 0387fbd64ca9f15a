#include "widgets/pages/flat_base.h"

#include <QEvent>
#include <QParallelAnimationGroup>
#include <QPointer>
#include <QPropertyAnimation>
#include <QScrollArea>
#include <deque>
#include <functional>
#include <unordered_map>
#include <vector>

#include "widgets/controls/flat_button.h"
#include "widgets/kit/form.h"
#include "widgets/meta_types.h"
#include "widgets/ovui.h"
#include "widgets/pages/flat_tab.h"

namespace {

constexpr int kLeavingMs = 300;
constexpr int kArrivingMs = 200;
constexpr int kCoveredX = -200;  // A covered page moves less far than the one above it.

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
    retranslateUi(window);
  }

  void retranslateUi(QWidget* window) {
    window->setWindowTitle({});
    back->setAccessibleName(FlatBase::tr("Back"));
  }
};

// What takes the window one step back when a pushed page ends itself.
struct _CONNINFO {
  QMetaObject::Connection accepted;
  QMetaObject::Connection rejected;
};

// Every widget of a stack is a holder.
FlatBaseContent* HolderAt(QStackedWidget* stack, int index) {
  return qobject_cast<FlatBaseContent*>(stack->widget(index));
}

void End(FlatBaseContent* page, FLATBASE_BACK_ACTION action) {
  if (action == FLATBASE_BACK_ACCEPT) emit page->accepted();
  if (action == FLATBASE_BACK_REJECT) emit page->rejected();
}

QPropertyAnimation* Slide(QWidget* holder, QSize size, int from_x, int to_x, int ms) {
  holder->setGeometry({QPoint(from_x, 0), size});
  auto* slide = new QPropertyAnimation(holder, "geometry");
  slide->setStartValue(holder->geometry());
  slide->setEndValue(QRect(QPoint(to_x, 0), size));
  slide->setDuration(ms);
  slide->setEasingCurve(QEasingCurve::OutQuad);
  return slide;
}

void Dim(QWidget* holder) {
  auto* overlay = form::Make<QWidget>("overlay", holder);
  overlay->setStyleSheet("background-color: rgba(0, 0, 0, 64);");
  overlay->setGeometry(holder->geometry());
  overlay->show();
}

}  // namespace

struct FlatBaseData : OVUIData, Ui_FlatBase {
  using OVUIData::OVUIData;

  // From now on the holder's page can end without taking the window another step back.
  void Forget(QWidget* holder) {
    if (auto entry = endings.extract(holder)) {
      disconnect(entry.mapped().accepted);
      disconnect(entry.mapped().rejected);
    }
  }

  void Run(QAbstractAnimation* leaving, QAbstractAnimation* arriving, std::function<void()> done) {
    running = new QParallelAnimationGroup(this);
    running->addAnimation(leaving);
    running->addAnimation(arriving);
    connect(running, &QAbstractAnimation::finished, this, [this, done] {
      const QPointer alive(this);
      done();
      if (!alive) return;
      buttons->update();
      running = nullptr;
      while (!running && !waiting.empty()) {
        const std::function<void()> next = std::move(waiting.front());
        waiting.pop_front();
        next();
      }
    });
    running->start(QAbstractAnimation::DeleteWhenStopped);
  }

  // Jumps to the end of every switch that was asked for.
  void FinishSwitches() {
    while (running && running->state() == QAbstractAnimation::Running)
      running->setCurrentTime(running->totalDuration());
  }

  QStackedWidget* stack = nullptr;
  std::unordered_map<QWidget*, _CONNINFO> endings;
  QParallelAnimationGroup* running = nullptr;
  std::deque<std::function<void()>> waiting;
};

FlatBase::FlatBase(QWidget* parent, FLATBASE_FLAG flags)
    : FlatBaseContent(flags, parent), data_(new FlatBaseData(this)) {
  d().setupUi(this);
  RegisterMetaTypes();
  ApplyFlags();
  connect(d().tab, &FlatTab::activate, this, &FlatBase::OnTabActivated);
  connect(d().back, &FlatButton::clicked, this, &FlatBase::OnBackButton);
  connect(this, &FlatBase::back, this, &FlatBase::OnBack);
  connect(this, &FlatBase::titleChanged, this, &FlatBase::OnTitleChanged);
  connect(this, &FlatBase::animswitchmove, this, &FlatBase::OnAnimSwitchMove);
  connect(this, &FlatBase::animswitchback, this, &FlatBase::OnAnimSwitchBack);
  connect(this, &FlatBase::move, this, &FlatBase::OnMove);
}

FlatBaseData& FlatBase::d() const { return RecordOf<FlatBaseData>(data_); }

void FlatBase::ApplyFlags() {
  if (HasFlags(FLATBASE_COMPACT | FLATBASE_NO_HEADER)) {
    d().topline->hide();
    d().tab->hide();
    d().back->hide();
    d().content_layout->setContentsMargins(1, 1, 1, 1);
    d().title_layout->setContentsMargins(0, 0, 0, 0);
  }
  if (HasFlags(FLATBASE_COMPACT) && !HasFlags(FLATBASE_BUTTONS))
    d().button_layout->setContentsMargins(0, 0, 0, 0);
  ShowFooter(true);
  if (!HasFlags(FLATBASE_BACK_BUTTON)) d().back->hide();
}

void FlatBase::ShowFooter(bool show) {
  show = show && HasFlags(FLATBASE_BUTTONS);
  d().bottomline->setVisible(show);
  d().buttons->setVisible(show);
  layout()->activate();  // A slide that follows needs the stack's new size.
}

QLayout* FlatBase::GetButtonLayout() const { return d().buttons->layout(); }

FlatBaseContent* FlatBase::MakeHolder(FlatBaseContent* page, QStackedWidget* stack) {
  auto* holder = form::Make<FlatBaseContent>("FlatBaseContent", FLATBASE_NONE, stack);
  holder->setWindowTitle(page->windowTitle());
  auto* scroll = new QScrollArea;
  scroll->setFrameShape(QFrame::NoFrame);
  scroll->setFocusPolicy(Qt::NoFocus);
  scroll->setWidgetResizable(true);
  form::Fill(holder, form::Column("holder_layout", {scroll}), 0);
  scroll->setWidget(page);
  holder->setFocusProxy(page);

  for (auto signal :
       {&FlatBaseContent::accepted, &FlatBaseContent::rejected, &FlatBaseContent::beginmove,
        &FlatBaseContent::endmove, &FlatBaseContent::beginback, &FlatBaseContent::endback})
    connect(holder, signal, page, signal);
  connect(page, &FlatBaseContent::move, this, &FlatBase::OnMove);
  connect(page, &FlatBaseContent::back, this, &FlatBase::OnBack);
  connect(page, &FlatBaseContent::titleChanged, holder,
          [holder, page] { holder->setWindowTitle(page->windowTitle()); });
  stack->addWidget(holder);
  return holder;
}

void FlatBase::AddTabContent(FlatBaseContent* page, int minimum_width) {
  auto* stack = form::Make<QStackedWidget>("FlatBaseContentStack", this);
  stack->hide();
  page->setContentsMargins(30, 20, 10, 15);
  MakeHolder(page, stack);

  auto* button = qobject_cast<QAbstractButton*>(d().tab->AddTab(stack));
  if (minimum_width != -1) button->setMinimumWidth(minimum_width);
  connect(page, &FlatBaseContent::closeui, this, &FlatBase::closeui);
  connect(page, &FlatBaseContent::titleChanged, button,
          [button, page] { button->setText(page->windowTitle()); });
  connect(this, &FlatBase::activated, page, &FlatBaseContent::activated);
  connect(this, &FlatBase::deactivated, page, &FlatBaseContent::deactivated);
  if (stack == d().stack) page->setFocus();
}

void FlatBase::OnTabActivated(QStackedWidget* obj) {
  // A switch ends by taking pages off the current stack, which must still be its own.
  d().FinishSwitches();
  if (QStackedWidget* former = std::exchange(d().stack, obj)) {
    d().content_layout->removeWidget(former);
    former->hide();
    d().back->setVisible(obj->count() > 1 || HasFlags(FLATBASE_BACK_BUTTON));
    ShowFooter(obj->count() == 1);
  }
  d().content_layout->addWidget(obj, 1);
  obj->show();
  if (QWidget* holder = obj->currentWidget()) holder->setFocus(Qt::ActiveWindowFocusReason);
}

void FlatBase::OnMove(FlatBaseContent* to) {
  if (!to || !d().stack || !d().stack->currentWidget()) return;
  emit HolderAt(d().stack, d().stack->count() - 1)->beginmove();
  emit animswitchmove(to);
  emit to->activated();
}

void FlatBase::OnAnimSwitchMove(FlatBaseContent* to) {
  if (d().running) {
    d().waiting.push_back([this, page = QPointer(to)] {
      if (page) OnAnimSwitchMove(page);
    });
    return;
  }
  QStackedWidget* stack = d().stack;
  if (!stack || !stack->currentWidget()) return;

  ShowFooter(false);
  const QPointer covered = HolderAt(stack, stack->currentIndex());
  const QSize size = covered->size();
  if (HasFlags(FLATBASE_DIM)) Dim(covered);
  d().back->show();

  FlatBaseContent* holder = MakeHolder(to, stack);
  const auto step_back = [this] { emit back(FLATBASE_BACK_NONE); };
  d().endings[holder] = {connect(to, &FlatBaseContent::accepted, data_, step_back),
                         connect(to, &FlatBaseContent::rejected, data_, step_back)};
  connect(holder, &FlatBaseContent::titleChanged, this, &FlatBase::OnTitleChanged);

  auto* leaving = Slide(covered, size, 0, kCoveredX, kLeavingMs);
  auto* arriving = Slide(holder, size, size.width(), 0, kArrivingMs);
  covered->lower();
  holder->show();
  holder->raise();
  d().Run(leaving, arriving, [this, covered, index = stack->indexOf(holder)] {
    SetPage(index, FLATBASE_BACK_NONE);
    if (covered) emit covered->endmove();
  });
}

void FlatBase::OnBackButton() {
  if (!d().stack || !d().stack->currentWidget()) return;
  if (auto* page = d().stack->currentWidget()->findChild<FlatBaseContent*>())
    emit back(page->GetBackAction());
}

void FlatBase::OnBack(FLATBASE_BACK_ACTION action) {
  QStackedWidget* stack = d().stack;
  if (!stack || stack->count() == 0) return;
  const int last = stack->count() - 1;
  if (last == 0) {
    if (!HasFlags(FLATBASE_BACK_BUTTON)) return;
    End(HolderAt(stack, 0), action);
    End(this, action);
    return;
  }
  d().Forget(stack->widget(last));
  emit animswitchback(action);
}

void FlatBase::OnAnimSwitchBack(FLATBASE_BACK_ACTION action) {
  if (d().running) {
    d().waiting.push_back([this, action] { OnAnimSwitchBack(action); });
    return;
  }
  QStackedWidget* stack = d().stack;
  if (!stack || stack->currentIndex() < 1) return;

  const int index = stack->currentIndex() - 1;
  QWidget* current = stack->currentWidget();
  const QPointer previous = HolderAt(stack, index);
  d().Forget(current);
  if (index == 0) ShowFooter(true);

  const QSize size = current->size();
  auto* leaving = Slide(current, size, 0, size.width(), kLeavingMs);
  auto* arriving = Slide(previous, size, kCoveredX, 0, kArrivingMs);
  previous->show();
  d().Run(leaving, arriving, [this, previous, index, action] {
    SetPage(index, action);
    if (previous) emit previous->endback();
  });
  emit previous->beginback();
}

void FlatBase::SetPage(int index, FLATBASE_BACK_ACTION action) {
  d().FinishSwitches();  // One that still runs would slide the page away again.
  QStackedWidget* stack = d().stack;
  if (!stack || index < 0) return;
  stack->setCurrentIndex(index);
  delete stack->currentWidget()->findChild<QWidget*>("overlay", Qt::FindDirectChildrenOnly);
  if (index == 0) {
    if (!HasFlags(FLATBASE_BACK_BUTTON)) d().back->hide();
    ShowFooter(true);
  }

  // All leave before any of them ends, since the host may then push the next page.
  std::vector<FlatBaseContent*> leaving;
  while (stack->count() > index + 1) {
    leaving.push_back(HolderAt(stack, stack->count() - 1));
    d().Forget(leaving.back());
    stack->removeWidget(leaving.back());
    leaving.back()->hide();
  }
  for (FlatBaseContent* holder : leaving) {
    End(holder, action);
    // A page that has left has no more say, whatever it emits until it is deleted.
    if (auto* page = holder->findChild<FlatBaseContent*>()) page->disconnect(this);
    holder->deleteLater();
  }
  emit titleChanged();
}

void FlatBase::OnTitleChanged() {
  if (d().stack && d().stack->count() > 0)
    d().tab->SetText(d().stack->widget(d().stack->count() - 1)->windowTitle());
}

void FlatBase::paintEvent(QPaintEvent*) { form::PaintStyled(this); }

void FlatBase::changeEvent(QEvent* event) {
  if (event->type() == QEvent::LanguageChange) {
    d().retranslateUi(this);
    TranslateUI();
  }
  FlatBaseContent::changeEvent(event);
}
