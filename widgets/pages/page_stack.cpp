#include "widgets/pages/page_stack.h"

#include <QScrollArea>
#include <QVariantAnimation>
#include <algorithm>
#include <vector>

#include "widgets/kit/form.h"

namespace {

constexpr int kLeavingMs = 300;
constexpr int kArrivingMs = 200;
constexpr int kCoveredX = -200;  // A covered page moves less far than the one above it.

}  // namespace

class PageHolder : public QScrollArea {
 public:
  explicit PageHolder(FlatBaseContent* page) : page(page) {
    setWindowTitle(page->windowTitle());
    setFrameShape(QFrame::NoFrame);
    setFocusPolicy(Qt::NoFocus);
    setWidgetResizable(true);
    setWidget(page);
    setFocusProxy(page);
  }

  void Dim() {
    overlay_ = form::Make<QWidget>("overlay", this);
    overlay_->setStyleSheet("background-color: rgba(0, 0, 0, 64);");
    overlay_->resize(size());
    overlay_->show();
  }
  void Uncover() { delete overlay_; }

  const QPointer<FlatBaseContent> page;

 protected:
  void resizeEvent(QResizeEvent* event) override {
    QScrollArea::resizeEvent(event);
    if (overlay_) overlay_->resize(size());
  }

 private:
  QPointer<QWidget> overlay_;
};

void EndPage(FlatBaseContent* page, FLATBASE_BACK_ACTION action) {
  if (action == FLATBASE_BACK_ACCEPT) emit page->accepted();
  if (action == FLATBASE_BACK_REJECT) emit page->rejected();
}

PageStack::PageStack(FlatBaseContent* first, bool dims_covered, QWidget* parent)
    : QStackedWidget(parent), dims_covered_(dims_covered) {
  setObjectName("FlatBaseContentStack");
  Add(first);
}

PageHolder* PageStack::HolderAt(int index) const { return static_cast<PageHolder*>(widget(index)); }

FlatBaseContent* PageStack::page() const { return HolderAt(top_)->page; }

bool PageStack::Has(const FlatBaseContent* page) const {
  for (int index = 0; index <= top_; ++index) {
    if (HolderAt(index)->page == page) return true;
  }
  return false;
}

void PageStack::Add(FlatBaseContent* page) {
  const QPointer holder = new PageHolder(page);
  const auto leave_with = [this, holder](FLATBASE_BACK_ACTION action) {
    if (holder) Leave(holder, action);
  };
  const auto leave = [leave_with] { leave_with(FLATBASE_BACK_NONE); };
  connect(page, &FlatBaseContent::back, context_, leave_with);
  if (addWidget(holder) > 0) {
    connect(page, &FlatBaseContent::accepted, context_, leave);
    connect(page, &FlatBaseContent::rejected, context_, leave);
    // Queued, since a dying page must not get the focus.
    connect(page, &QObject::destroyed, context_, leave, Qt::QueuedConnection);
  }
  connect(page, &FlatBaseContent::move, context_, [this](FlatBaseContent* next) { Push(next); });
  connect(page, &FlatBaseContent::titleChanged, context_, [this] { emit changed(); });
  connect(page, &FlatBaseContent::closeui, context_, [this] { emit closeui(); });
}

void PageStack::Push(FlatBaseContent* next) {
  const QPointer arriving(next);
  if (!Settle() || !arriving || Has(arriving)) return;
  const QPointer covered = page();
  if (dims_covered_) HolderAt(top_)->Dim();
  Add(arriving);
  SlideTo(top_ + 1, FLATBASE_BACK_NONE);
  emit changed();
  if (covered) emit covered->beginmove();
  if (arriving) emit arriving->activated();
}

void PageStack::Back(FLATBASE_BACK_ACTION action) {
  if (!Settle()) return;
  if (IsOnFirst()) {
    emit backFromFirst(action);
    return;
  }
  SlideTo(top_ - 1, action);
  const QPointer shown = page();
  emit changed();
  if (shown) emit shown->beginback();
}

void PageStack::ReturnTo(int index, FLATBASE_BACK_ACTION action) {
  if (!Settle() || index < 0 || index > top_) return;
  top_ = index;
  ShowTop(action);
}

void PageStack::Leave(PageHolder* holder, FLATBASE_BACK_ACTION action) {
  const QPointer leaving(holder);
  const int index = Settle() && leaving ? indexOf(leaving) : -1;
  if (index == 0 || (index > 0 && index == top_)) return Back(action);
  if (index < 0) return;
  --top_;
  if (const auto page = Remove(leaving)) EndPage(page, action);
}

// From now on the page has no say here, whatever it emits until it is deleted.
QPointer<FlatBaseContent> PageStack::Remove(PageHolder* holder) {
  if (holder->page) disconnect(holder->page, nullptr, context_, nullptr);
  removeWidget(holder);
  holder->hide();
  holder->deleteLater();
  return holder->page;
}

void PageStack::SlideTo(int index, FLATBASE_BACK_ACTION action) {
  const bool back = index < top_;
  if (back && page()) disconnect(page(), nullptr, context_, nullptr);
  top_ = index;
  slide_action_ = action;
  widget(index)->show();
  (back ? currentWidget() : widget(index))->raise();

  slide_ = new QVariantAnimation(context_);
  slide_->setStartValue(0);
  slide_->setEndValue(kLeavingMs);
  slide_->setDuration(kLeavingMs);
  connect(slide_, &QVariantAnimation::valueChanged, context_, [this] { Place(); });
  connect(slide_, &QVariantAnimation::finished, context_, [this] { EndSlide(); });
  slide_->start(QAbstractAnimation::DeleteWhenStopped);
  Place();
}

void PageStack::Place() {
  const auto place = [this](QWidget* holder, int from, int to, int ms) {
    const qreal time = std::min(1.0, qreal(slide_->currentTime()) / ms);
    const qreal way = QEasingCurve(QEasingCurve::OutQuad).valueForProgress(time);
    holder->setGeometry(from + qRound((to - from) * way), 0, width(), height());
  };
  const bool back = top_ < currentIndex();
  place(currentWidget(), 0, back ? width() : kCoveredX, kLeavingMs);
  place(widget(top_), back ? kCoveredX : width(), 0, kArrivingMs);
}

// Before the next switch. A handler of the host may start one of its own, or delete the stack: then
// this is false.
bool PageStack::Settle() {
  const QPointer self(this);
  while (self && slide_) EndSlide();
  return self;
}

void PageStack::EndSlide() {
  disconnect(slide_, nullptr, context_, nullptr);
  std::exchange(slide_, nullptr)->stop();
  const bool back = top_ < currentIndex();
  const QPointer former = HolderAt(currentIndex())->page;
  const QPointer shown = page();
  widget(top_)->setGeometry(rect());
  ShowTop(slide_action_);
  if (!back && former) emit former->endmove();
  if (back && shown) emit shown->endback();
}

void PageStack::ShowTop(FLATBASE_BACK_ACTION action) {
  setCurrentIndex(top_);
  HolderAt(top_)->Uncover();
  // All leave before any of them ends, since the host may then push the next page.
  std::vector<QPointer<FlatBaseContent>> ended;
  while (count() > top_ + 1) ended.push_back(Remove(HolderAt(count() - 1)));
  emit changed();
  for (const auto& page : ended) {
    if (page) EndPage(page, action);
  }
}

void PageStack::resizeEvent(QResizeEvent* event) {
  QStackedWidget::resizeEvent(event);
  if (slide_) Place();
}
