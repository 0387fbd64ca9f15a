#include "widgets/frame/flat_ui.h"

#include <QEvent>
#include <QFutureWatcher>
#include <QLabel>
#include <QPointer>
#include <QStackedWidget>
#include <QtConcurrent/QtConcurrentRun>

#include "widgets/frame/flat_base_shadow.h"
#include "widgets/frame/flat_member_info.h"
#include "widgets/frame/flat_menu_bar.h"
#include "widgets/kit/form.h"
#include "widgets/pages/dynamic_help.h"
#include "widgets/pages/flat_base.h"

namespace {

constexpr QSize kMinimumSize(650, 450);
constexpr int kWindowMargin = 20;  // Around a page window.
constexpr int kFloatMargin = 30;
constexpr int kMenubarSlideMs = 200;

struct Ui_FlatUIClass {
  FlatMenuBar* menubar;
  QWidget* callmenu;
  QWidget* contents;
  QStackedWidget* dialog;
  QStackedWidget* frame;

  void setupUi(QMainWindow* window) {
    using namespace form;
    Begin(window, "FlatUIClass", {1024, 700});
    window->setMinimumSize(kMinimumSize);
    // An image of the host's; without it the application's icon shows.
    if (const QPixmap icon(":/FlatUI/Resources/HarbexIconT.png"); !icon.isNull())
      window->setWindowIcon(icon);
    window->setLocale(QLocale(QLocale::English, QLocale::UnitedStates));

    menubar = Make<FlatMenuBar>("menubar");
    menubar->setMaximumHeight(FlatMenuBar::kHeight);
    callmenu = menubar->findChild<QWidget*>("callmenu");
    dialog = Make<QStackedWidget>("dialog");
    frame = Make<QStackedWidget>("frame");
    frame->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    frame->setFocusPolicy(Qt::StrongFocus);
    contents = Fill(Make<QWidget>("contents"), Row("contents_layout", {dialog, frame}, 0), 0);
    contents->setMinimumWidth(100);

    auto* column = Column("verticalLayout", {menubar, contents}, 0);
    column->setStretchFactor(contents, 1);
    QWidget* central = Fill(Make<QWidget>("centralWidget"), column, 0);
    central->setMinimumSize(kMinimumSize);
    window->setCentralWidget(central);
  }
};

FlatBaseShadow* WithShadow(QWidget* window) {
  auto* shadow = new FlatBaseShadow;
  shadow->SetWidget(window);
  return shadow;
}

// What an area shows, without the shadow and the margin of a page window.
QWidget* ContentOf(const QStackedWidget* area) {
  QWidget* current = area->currentWidget();
  if (!current || qobject_cast<FlatBaseContent*>(current)) return current;
  auto* shadow = qobject_cast<FlatBaseShadow*>(current);
  if (!shadow && current->layout() && current->layout()->count() > 0)
    shadow = qobject_cast<FlatBaseShadow*>(current->layout()->itemAt(0)->widget());
  return shadow ? shadow->GetWidget() : current;
}

}  // namespace

struct FlatUIData : OVUIData, Ui_FlatUIClass {
  using OVUIData::OVUIData;

  static void ClearLayout(QLayout* layout) {
    if (!layout) return;
    while (QLayoutItem* item = layout->takeAt(0)) {
      ClearLayout(item->layout());
      delete item->widget();
      delete item;
    }
  }

  void FillMenuSlot(const char* name, QWidget* widget) {
    QLayout* layout = menubar->findChild<QWidget*>(name)->layout();
    if (layout->indexOf(widget) >= 0) return;  // Clearing would delete it.
    ClearLayout(layout);
    layout->addWidget(widget);
  }

  void ShowDialogArea(bool show) {
    (show ? frame : dialog)->hide();
    (show ? dialog : frame)->show();
  }

  void RaiseSideBar() {
    if (side_bar) side_bar->raise();
  }

  void Float(QWidget* widget) {
    widget->setParent(frame);
    widget->setProperty("float", true);
    widget->setFocusPolicy(Qt::NoFocus);
    widget->show();
  }

  // The layout keeps to the greatest height; it would undo any other change of the geometry.
  void SlideMenubar(int height, bool animated) {
    form::Animate(menubar, "maximumHeight", height, animated ? kMenubarSlideMs : 0,
                  QEasingCurve::OutQuad);
  }

  // The host may have deleted the dialog, or have locked the menu itself.
  bool IsLocked() {
    if (!running) Unlock();
    return !callmenu->isEnabled();
  }

  void Unlock() {
    if (std::exchange(locked, false)) callmenu->setEnabled(true);
  }

  QPointer<FlatBase> running;  // The dialog.
  bool locked = false;         // The menu, by the dialog.
  QPointer<QWidget> side_bar;
  QPointer<QWidget> floating;
  QPointer<QLabel> description;
};

FlatUI::FlatUI(QWidget* parent, Qt::WindowFlags flags)
    : QMainWindow(parent, flags), data_(new FlatUIData(this)) {
  d().setupUi(this);
  d().dialog->hide();
  d().contents->installEventFilter(this);
  connect(d().menubar, &FlatMenuBar::help, data_, [this] { OnHelp(); });
  connect(d().frame, &QStackedWidget::currentChanged, data_, [this](int index) {
    if (index != 0 || !d().floating) return;
    d().floating->raise();
    if (d().description) d().description->raise();
  });
}

FlatUIData& FlatUI::d() const { return RecordOf<FlatUIData>(data_); }

int FlatUI::AddPage(QWidget* page) {
  if (qobject_cast<FlatBase*>(page))
    page = form::Fill(new QWidget, form::Column("page_layout", {WithShadow(page)}), kWindowMargin);
  const int index = d().frame->addWidget(page);
  d().RaiseSideBar();
  return index;
}

FlatBaseContent* FlatUI::GetFlatBaseContentFromCurrentPage() const {
  return qobject_cast<FlatBaseContent*>(ContentOf(d().frame));
}

void FlatUI::ActivateCurrentPage() {
  if (FlatBaseContent* page = GetFlatBaseContentFromCurrentPage()) emit page->activated();
}

void FlatUI::OnHelp() {
  QWidget* shown = ContentOf(d().dialog->isHidden() ? d().frame : d().dialog);
  if (auto* window = qobject_cast<FlatBase*>(shown); window && window->GetCurrentPage())
    shown = window->GetCurrentPage();
  const QString name = shown ? shown->objectName() : QString();
  if (!Singleton<DynamicHelp>::Instance().OpenPageHelp(this, name)) emit help();
}

void FlatUI::ChangePage(int page) {
  if (d().IsLocked()) return;
  d().ShowDialogArea(false);
  if (FlatBaseContent* former = GetFlatBaseContentFromCurrentPage()) emit former->deactivated();
  d().frame->setCurrentIndex(page);
  ActivateCurrentPage();
  AdjustSizeBarAndFloat();
}

void FlatUI::ExecuteDialog(FlatBase* dialog) {
  if (d().IsLocked()) return;
  ClearDialog();
  d().running = dialog;
  d().locked = dialog->HasFlags(FLATBASE_BUTTONS);
  if (d().locked) d().callmenu->setEnabled(false);

  const bool compact = dialog->HasFlags(FLATBASE_COMPACT);
  const int margin = compact ? 0 : kWindowMargin;
  d().dialog->setContentsMargins(margin, margin, margin, margin);
  QWidget* shown = compact ? static_cast<QWidget*>(dialog) : WithShadow(dialog);
  d().dialog->setCurrentIndex(d().dialog->addWidget(shown));
  d().RaiseSideBar();
  d().ShowDialogArea(true);

  for (auto ending : {&FlatBase::closeui, &FlatBase::accepted, &FlatBase::rejected})
    connect(dialog, ending, data_, [this] { ClearDialog(); });
  const auto on_destroyed = [this] {
    if (!d().running) ClearDialog();
  };
  connect(dialog, &QObject::destroyed, data_, on_destroyed, Qt::QueuedConnection);
  emit dialog->activated();
}

void FlatUI::ClearDialog() {
  // From now on it ends nothing here: the host may run the next one before this one is deleted.
  if (d().running) disconnect(d().running, nullptr, data_, nullptr);
  d().running = nullptr;
  d().Unlock();
  d().ShowDialogArea(false);
  while (QWidget* shown = d().dialog->widget(0)) {
    d().dialog->removeWidget(shown);
    if (auto* page = qobject_cast<FlatBaseContent*>(shown)) emit page->deactivated();
    shown->deleteLater();
  }
  ActivateCurrentPage();
  AdjustSizeBarAndFloat();
}

void FlatUI::AttachSideBar(QWidget* bar) {
  d().side_bar = bar;
  bar->setParent(d().contents);
  form::DropShadow(bar, 16, 0);
  bar->move(-bar->width(), 0);
  bar->show();
  AdjustSizeBarAndFloat();
  connect(d().callmenu, SIGNAL(clicked()), bar, SLOT(TriggerSideBar()));
}

FlatMemberInfo* FlatUI::GetMemberInfo() const {
  return d().menubar->findChild<FlatMemberInfo*>("memberinfo");
}

void FlatUI::HideMenubar(bool animated) {
  if (animated) return d().SlideMenubar(0, true);
  d().menubar->hide();
}

void FlatUI::ShowMenubar(bool animated) {
  d().menubar->show();
  d().SlideMenubar(FlatMenuBar::kHeight, animated);
}

void FlatUI::AttachCustomMenuWidget(QWidget* widget) { d().FillMenuSlot("menu_custom", widget); }

void FlatUI::AttachCustomButtonWidget(QWidget* widget) {
  d().FillMenuSlot("button_custom", widget);
}

void FlatUI::AttachFloatWidget(QWidget* widget) {
  d().floating = widget;
  d().Float(widget);
  form::DropShadow(widget, 8, 3);
  AdjustSizeBarAndFloat();
}

void FlatUI::AttachFloatDescription(const QPixmap& pixmap) {
  if (!d().floating) return;
  DetachFloatDescription();
  auto* label = new QLabel;
  label->setFixedSize(pixmap.size());
  label->setPixmap(pixmap);
  d().description = label;
  d().Float(label);
  AdjustSizeBarAndFloat();
}

void FlatUI::DetachFloatDescription() {
  if (const QPointer label = std::exchange(d().description, nullptr)) label->deleteLater();
}

void FlatUI::AdjustSizeBarAndFloat() {
  // That is the page area's size too, but it stays right while a dialog hides the page area.
  const QSize area = d().contents->size();
  if (QWidget* bar = d().side_bar) bar->resize(bar->width(), area.height());
  QWidget* floating = d().floating;
  if (!floating) return;
  floating->move(area.width() - floating->width() - kFloatMargin,
                 area.height() - floating->height() - kFloatMargin);
  if (QLabel* label = d().description)
    label->move(floating->geometry().right() - label->width(),
                floating->y() - 10 - label->height());
}

void FlatUI::ReloadDynamicHelp() { Singleton<DynamicHelp>::Instance().Load(); }

QFuture<void> FlatUI::run(QThreadPool* pool, std::function<void()> task) {
  auto* watcher = new QFutureWatcher<void>(this);
  connect(watcher, &QFutureWatcherBase::started, this, &FlatUI::ConcurrentStarted);
  connect(watcher, &QFutureWatcherBase::finished, this, &FlatUI::ConcurrentFinished);
  connect(watcher, &QFutureWatcherBase::finished, watcher, &QObject::deleteLater);
  watcher->setFuture(QtConcurrent::run(pool, std::move(task)));
  return watcher->future();
}

void FlatUI::ConcurrentStarted() { d().menubar->SetLoading(); }

void FlatUI::ConcurrentFinished() { d().menubar->ReleaseLoading(); }

bool FlatUI::eventFilter(QObject* watched, QEvent* event) {
  if (watched == d().contents && event->type() == QEvent::Resize) AdjustSizeBarAndFloat();
  return QMainWindow::eventFilter(watched, event);
}

void FlatUI::changeEvent(QEvent* event) {
  if (event->type() == QEvent::LanguageChange) TranslateUI();
  QMainWindow::changeEvent(event);
}
