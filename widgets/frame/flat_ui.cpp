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
    retranslateUi(window);
  }

  void retranslateUi(QWidget* window) { window->setWindowTitle({}); }
};

FlatBaseShadow* WithShadow(QWidget* window) {
  auto* shadow = new FlatBaseShadow;
  shadow->SetWidget(window);
  return shadow;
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

  void SlideMenubar(int height) {
    form::Animate(menubar, "geometry", QRect(0, 0, menubar->width(), height), kMenubarSlideMs,
                  QEasingCurve::OutQuad);
  }

  QPointer<QWidget> side_bar;
  QPointer<QWidget> floating;
  QPointer<QLabel> description;
};

FlatUI::FlatUI(QWidget* parent, Qt::WindowFlags flags)
    : QMainWindow(parent, flags), data_(new FlatUIData(this)) {
  d().setupUi(this);
  d().dialog->hide();
  connect(d().menubar, &FlatMenuBar::help, this, &FlatUI::help);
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
  QWidget* current = d().frame->currentWidget();
  if (!current) return nullptr;
  if (auto* page = qobject_cast<FlatBaseContent*>(current)) return page;
  auto* shadow = qobject_cast<FlatBaseShadow*>(current);
  if (!shadow && current->layout() && current->layout()->count() > 0)
    shadow = qobject_cast<FlatBaseShadow*>(current->layout()->itemAt(0)->widget());
  return shadow ? qobject_cast<FlatBaseContent*>(shadow->GetWidget()) : nullptr;
}

void FlatUI::ActivateCurrentPage() {
  if (FlatBaseContent* page = GetFlatBaseContentFromCurrentPage()) {
    emit page->activated();
  } else if (QWidget* current = d().frame->currentWidget()) {
    Singleton<DynamicHelp>::Instance().BindHelpButtonUrl(current->objectName().toStdString());
  }
}

void FlatUI::ChangePage(int page) {
  if (!d().callmenu->isEnabled()) return;
  d().ShowDialogArea(false);
  if (FlatBaseContent* former = GetFlatBaseContentFromCurrentPage()) emit former->deactivated();
  d().frame->setCurrentIndex(page);
  ActivateCurrentPage();
  AdjustSizeBarAndFloat();
}

void FlatUI::ExecuteDialog(FlatBase* dialog) {
  if (!d().callmenu->isEnabled()) return;
  if (dialog->HasFlags(FLATBASE_BUTTONS)) d().callmenu->setEnabled(false);
  ClearDialog();

  const bool compact = dialog->HasFlags(FLATBASE_COMPACT);
  const int margin = compact ? 0 : kWindowMargin;
  d().dialog->setContentsMargins(margin, margin, margin, margin);
  QWidget* shown = compact ? static_cast<QWidget*>(dialog) : WithShadow(dialog);
  d().dialog->setCurrentIndex(d().dialog->addWidget(shown));
  d().RaiseSideBar();
  d().ShowDialogArea(true);

  for (auto ending : {&FlatBase::closeui, &FlatBase::accepted, &FlatBase::rejected}) {
    connect(dialog, ending, data_, [this, shown] {
      // The host may have replaced it already, from its own handler of the same signal.
      if (d().dialog->indexOf(shown) >= 0) ClearDialog();
    });
  }
  connect(dialog, &FlatBase::closeui, data_, [this] { d().callmenu->setEnabled(true); });
  emit dialog->activated();
}

void FlatUI::ClearDialog() {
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
  if (animated) return d().SlideMenubar(0);
  d().menubar->hide();
}

void FlatUI::ShowMenubar(bool animated) {
  d().menubar->show();
  if (animated) d().SlideMenubar(FlatMenuBar::kHeight);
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

void FlatUI::resizeEvent(QResizeEvent* event) {
  QMainWindow::resizeEvent(event);
  AdjustSizeBarAndFloat();
}

void FlatUI::showEvent(QShowEvent* event) {
  QMainWindow::showEvent(event);
  AdjustSizeBarAndFloat();
}

void FlatUI::changeEvent(QEvent* event) {
  if (event->type() == QEvent::LanguageChange) {
    d().retranslateUi(this);
    TranslateUI();
  }
  QMainWindow::changeEvent(event);
}
