#include "widgets/frame/flat_side_bar.h"

#include <QLabel>
#include <QMouseEvent>
#include <QRadioButton>

#include "widgets/kit/form.h"

namespace {

constexpr int kGap = 15;
constexpr int kSlideMs = 300;

}  // namespace

struct FlatSideBarData : OVUIData {
  using OVUIData::OVUIData;

  void setupUi(QWidget* bar) {
    using namespace form;
    Begin(bar, "FlatSideBar", {210, 600});
    pagemenu = Column("pagemenu", {});
    pagemenu->setContentsMargins(0, kGap, 0, 0);
    staticmenu = Column("staticmenu", {});
    side_notify = Make<QLabel>("side_notify");
    side_notify->setWordWrap(true);
    auto* menu = Column("menulayout", {pagemenu, Gap(0, kGap), Divider("divline"), staticmenu,
                                       GrowingDown(), side_notify});
    Fill(bar, Column("verticalLayout", {menu}));
    bar->layout()->setContentsMargins(kGap, 0, kGap, kGap);
  }

  QVBoxLayout* pagemenu;
  QVBoxLayout* staticmenu;
  QLabel* side_notify;
};

FlatSideBar::FlatSideBar(QWidget* parent)
    : QWidget(parent, Qt::Popup | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint),
      data_(new FlatSideBarData(this)) {
  d().setupUi(this);
  d().side_notify->hide();
  setFocusPolicy(Qt::NoFocus);
}

FlatSideBarData& FlatSideBar::d() const { return RecordOf<FlatSideBarData>(data_); }

QRadioButton* FlatSideBar::MakeEntry(const QString& name, const QPixmap& icon,
                                     const QString& text) {
  auto* entry = new QRadioButton(" " + (text.isEmpty() ? name : text), this);
  entry->setObjectName(name);
  entry->setFocusPolicy(Qt::NoFocus);
  if (!icon.isNull()) entry->setIcon(icon);
  connect(entry, &QRadioButton::clicked, this, &FlatSideBar::OnMenuClicked);
  return entry;
}

QRadioButton* FlatSideBar::AddPageMenu(QString name, QPixmap icon, QString text) {
  QRadioButton* entry = MakeEntry(name, icon, text);
  d().pagemenu->addWidget(entry);
  d().pagemenu->addItem(form::Gap(0, kGap));
  return entry;
}

QRadioButton* FlatSideBar::AddStaticMenu(QString name, QPixmap icon, QString text) {
  QRadioButton* entry = MakeEntry(name, icon, text);
  entry->setCheckable(false);
  d().staticmenu->addItem(form::Gap(0, kGap));
  d().staticmenu->addWidget(entry);
  return entry;
}

void FlatSideBar::SetNotifyMessage(QString msg) {
  d().side_notify->setText(msg);
  d().side_notify->show();
}

void FlatSideBar::HideNotifyMessage() { d().side_notify->hide(); }

void FlatSideBar::TriggerSideBar() {
  if (IsOpen()) {
    form::Animate(this, "pos", QPoint(-width(), 0), kSlideMs, QEasingCurve::InSine);
  } else {
    form::Animate(this, "pos", QPoint(0, 0), kSlideMs, QEasingCurve::OutSine);
    setFocus(Qt::PopupFocusReason);
  }
}

void FlatSideBar::OnMenuClicked() { TriggerSideBar(); }

void FlatSideBar::mousePressEvent(QMouseEvent* event) { event->accept(); }

void FlatSideBar::mouseReleaseEvent(QMouseEvent* event) {
  if (IsOpen() && !rect().contains(event->pos())) TriggerSideBar();
}

void FlatSideBar::focusInEvent(QFocusEvent*) {}

void FlatSideBar::focusOutEvent(QFocusEvent*) {
  if (IsOpen()) TriggerSideBar();
}

void FlatSideBar::paintEvent(QPaintEvent*) { form::PaintStyled(this); }

void FlatSideBar::changeEvent(QEvent* event) {
  if (event->type() == QEvent::LanguageChange) TranslateUI();
  QWidget::changeEvent(event);
}
