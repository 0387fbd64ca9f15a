// Page windows, and the main frame that shows them.
#include <QAbstractAnimation>
#include <QApplication>
#include <QFutureWatcher>
#include <QLabel>
#include <QPointer>
#include <QPushButton>
#include <QRadioButton>
#include <QTest>
#include <QThreadPool>
#include <thread>

#include "common/semaphore.h"
#include "widgets/frame/flat_side_bar.h"
#include "widgets/frame/flat_ui.h"
#include "widgets/pages/flat_base.h"
#include "widgets/tests/host.h"

namespace {

using test::Click;
using test::Find;
using test::RunUntil;

class Pages : public test::HostTest {
 protected:
  // A page whose signals go into `heard`, as "<title>.<signal>".
  FlatBaseContent* Page(const QString& title) {
    auto* page = new FlatBaseContent;
    page->setWindowTitle(title);
    const std::pair<void (FlatBaseContent::*)(), const char*> all[] = {
        {&FlatBaseContent::accepted, "accepted"},   {&FlatBaseContent::rejected, "rejected"},
        {&FlatBaseContent::beginmove, "beginmove"}, {&FlatBaseContent::endmove, "endmove"},
        {&FlatBaseContent::beginback, "beginback"}, {&FlatBaseContent::endback, "endback"},
        {&FlatBaseContent::activated, "activated"}, {&FlatBaseContent::deactivated, "deactivated"}};
    for (const auto& [signal, name] : all)
      QObject::connect(page, signal, [=, this, name = name] { heard << title + "." + name; });
    return page;
  }

  // What was heard up to `last`, which is then forgotten.
  QString HeardUpTo(const QString& last) {
    EXPECT_TRUE(RunUntil([&] { return heard.contains(last); })) << qPrintable(heard.join(' '));
    return std::exchange(heard, {}).join(' ');
  }

  QStringList heard;
};

TEST_F(Pages, EveryWayBackIsOneStepWithEachSignalOnce) {
  using Leave = std::function<void(FlatBase&, FlatBaseContent&)>;
  const auto by_button = [](FLATBASE_BACK_ACTION action) -> Leave {
    return [action](FlatBase& window, FlatBaseContent& page) {
      page.SetBackAction(action);
      Click(Find(&window, "back"));
    };
  };
  const auto by_signal = [](FLATBASE_BACK_ACTION action) -> Leave {
    return [action](FlatBase&, FlatBaseContent& page) { emit page.back(action); };
  };
  const std::pair<Leave, const char*> ways[] = {
      {by_button(FLATBASE_BACK_NONE), "b.beginback b.endback"},
      {by_button(FLATBASE_BACK_ACCEPT), "b.beginback c.accepted b.endback"},
      {by_button(FLATBASE_BACK_REJECT), "b.beginback c.rejected b.endback"},
      {by_signal(FLATBASE_BACK_NONE), "b.beginback b.endback"},
      {by_signal(FLATBASE_BACK_ACCEPT), "b.beginback c.accepted b.endback"},
      {by_signal(FLATBASE_BACK_REJECT), "b.beginback c.rejected b.endback"},
      {[](auto&, auto& page) { emit page.accepted(); }, "c.accepted b.beginback b.endback"},
      {[](auto&, auto& page) { std::thread([&] { emit page.back(FLATBASE_BACK_NONE); }).join(); },
       "b.beginback b.endback"}};

  FlatBase window(nullptr, FLATBASE_BUTTONS | FLATBASE_DIM);
  FlatBaseContent *a = Page("a"), *b = Page("b");
  window.AddTabContent(a);
  window.show();
  QWidget *back = Find(&window, "back"), *buttons = Find(&window, "buttons");
  auto* tab = Find<QRadioButton>(&window, "a");
  EXPECT_TRUE(!back->isVisible() && buttons->isVisible());
  emit a->move(b);
  EXPECT_EQ(HeardUpTo("a.endmove"), "a.beginmove b.activated a.endmove");

  for (const auto& [leave, expected] : ways) {
    const QPointer c = Page("c");
    emit b->move(c);
    EXPECT_EQ(HeardUpTo("b.endmove"), "b.beginmove c.activated b.endmove");
    EXPECT_EQ(tab->text(), "c");
    leave(window, *c);
    EXPECT_EQ(HeardUpTo("b.endback"), expected);
    ASSERT_TRUE(RunUntil([&] { return !c; }));
    EXPECT_EQ(tab->text(), "b");
    EXPECT_TRUE(b->isVisible() && back->isVisible() && !buttons->isVisible());
    EXPECT_EQ(window.findChildren<QWidget*>("overlay").size(), 1);
  }

  Click(back);
  EXPECT_TRUE(buttons->isVisible());
  EXPECT_EQ(HeardUpTo("a.endback"), "a.beginback b.rejected a.endback");
  EXPECT_TRUE(a->isVisible() && !back->isVisible());
}

TEST_F(Pages, ASwitchEndsTheOneBeforeAndKeepsToItsTab) {
  FlatBase window;
  FlatBaseContent *a = Page("a"), *b = Page("b"), *c = Page("c"), *other = Page("other");
  window.AddTabContent(a);
  window.AddTabContent(other, 120);
  window.show();
  emit a->move(b);
  emit a->move(c);
  Click(Find(&window, "other"));
  EXPECT_TRUE(other->isVisible() && !Find(&window, "back")->isVisible());

  Click(Find(&window, "a"));
  EXPECT_TRUE(c->isVisible() && Find(&window, "back")->isVisible());
  heard.clear();
  Click(Find(&window, "back"));
  Click(Find(&window, "back"));
  EXPECT_EQ(HeardUpTo("a.endback"),
            "b.endmove b.beginback c.rejected b.endback a.beginback b.rejected a.endback");
}

TEST_F(Pages, AHostCanReturnToThePageThatIsBeingCovered) {
  FlatBase window(nullptr, FLATBASE_DIM);
  FlatBaseContent* a = Page("a");
  window.AddTabContent(a);
  window.show();
  const QPoint place = a->mapTo(&window, {});
  const QPointer b = Page("b");
  emit a->move(b);
  window.SetPage(0, FLATBASE_BACK_REJECT);
  EXPECT_EQ(HeardUpTo("b.rejected"), "a.beginmove b.activated a.endmove b.rejected");
  EXPECT_TRUE(RunUntil([&] { return !b && !window.findChild<QAbstractAnimation*>(); }));
  EXPECT_EQ(a->mapTo(&window, {}), place);
  EXPECT_EQ(window.findChild<QWidget*>("overlay"), nullptr);

  FlatBaseContent *c = Page("c"), *next = Page("next");
  emit a->move(c);
  QObject::connect(c, &FlatBaseContent::accepted, [&] { emit a->move(next); });
  window.SetPage(0, FLATBASE_BACK_ACCEPT);
  EXPECT_TRUE(RunUntil([&] { return !window.findChild<QAbstractAnimation*>(); }));
  EXPECT_TRUE(next->isVisible() && Find(&window, "back")->isVisible());
}

TEST_F(Pages, APageCanEndBeforeItHasSlidIn) {
  const std::function<void(FlatBaseContent&)> ends[] = {
      [](auto& page) { emit page.back(FLATBASE_BACK_NONE); },
      [](auto& page) { emit page.accepted(); }, [](auto& page) { delete &page; }};
  FlatBase window;
  FlatBaseContent *a = Page("a"), *b = Page("b");
  window.AddTabContent(a);
  window.show();
  auto* tab = Find<QRadioButton>(&window, "a");
  emit a->move(b);
  for (const auto& end : ends) {
    const QPointer c = Page("c");
    emit b->move(c);  // The first comes while b still slides in.
    end(*c);
    ASSERT_TRUE(RunUntil([&] { return !c && tab->text() == "b" && !a->isVisible(); }));
    EXPECT_TRUE(b->isVisible());
  }
}

TEST_F(Pages, AHostCanPushAPageWhileTheUserGoesBack) {
  FlatBase window;
  FlatBaseContent *a = Page("a"), *b = Page("b");
  window.AddTabContent(a);
  window.show();
  emit a->move(b);
  emit b->move(Page("c"));
  const QPointer next = Page("next");
  QObject::connect(b, &FlatBaseContent::endback, [&, pushed = false]() mutable {
    if (!std::exchange(pushed, true)) emit b->move(next);
  });
  Click(Find(&window, "back"));
  Click(Find(&window, "back"));  // Ends the slide, which brings the next page.
  window.SetPage(1, FLATBASE_BACK_NONE);
  ASSERT_TRUE(RunUntil([&] { return !next && !window.findChild<QAbstractAnimation*>(); }));
  EXPECT_TRUE(b->isVisible() && !a->isVisible());
}

TEST_F(Pages, APageThatEndsLeavesTheOthersWhereTheyAre) {
  FlatBase window;
  FlatBaseContent *a = Page("a"), *other = Page("other"), *top = Page("top");
  window.AddTabContent(a);
  window.AddTabContent(other);
  window.show();
  const QPointer covered = Page("covered"), elsewhere = Page("elsewhere");
  emit a->move(covered);
  emit covered->move(top);
  emit covered->back(FLATBASE_BACK_NONE);
  ASSERT_TRUE(RunUntil([&] { return !covered; }));
  EXPECT_TRUE(top->isVisible());

  Click(Find(&window, "other"));
  emit other->move(elsewhere);
  Click(Find(&window, "a"));
  emit elsewhere->back(FLATBASE_BACK_NONE);  // From a tab that isn't shown.
  ASSERT_TRUE(RunUntil([&] { return !elsewhere; }));
  EXPECT_TRUE(top->isVisible());
  Click(Find(&window, "other"));
  EXPECT_TRUE(other->isVisible() && !Find(&window, "back")->isVisible());
}

TEST_F(Pages, BackOnTheFirstPageEndsOnlyAWindowWithABackButton) {
  for (FLATBASE_FLAG flags : {FLATBASE_NONE, FLATBASE_BACK_BUTTON}) {
    FlatBase window(nullptr, flags);
    FlatBaseContent* a = Page("a");
    window.AddTabContent(a);
    QObject::connect(&window, &FlatBase::accepted, [&] { heard << "window.accepted"; });
    emit a->back(FLATBASE_BACK_NONE);
    emit a->back(FLATBASE_BACK_ACCEPT);
    EXPECT_EQ(std::exchange(heard, {}).join(' '), flags ? "a.accepted window.accepted" : "");
  }
}

TEST_F(Pages, ADialogWithButtonsLocksTheFrameUntilItClosesTheInterface) {
  FlatUI ui;
  auto* framed = new FlatBase;
  framed->AddTabContent(Page("second"));
  ui.AddPage(Page("first"));
  ASSERT_EQ(ui.AddPage(framed), 1);
  ui.show();

  const QPointer dialog = new FlatBase(nullptr, FLATBASE_BUTTONS);
  FlatBaseContent* content = Page("dialog");
  dialog->AddTabContent(content);
  ui.ExecuteDialog(dialog);
  FlatBase refused;
  ui.ExecuteDialog(&refused);
  ui.ChangePage(1);
  EXPECT_EQ(HeardUpTo("dialog.activated"), "first.activated dialog.activated");
  EXPECT_TRUE(content->isVisible() && !refused.parent() && !Find(&ui, "callmenu")->isEnabled());

  emit content->closeui();
  ASSERT_TRUE(RunUntil([&] { return !dialog; }));
  ui.ChangePage(1);
  EXPECT_EQ(HeardUpTo("second.activated"), "first.activated first.deactivated second.activated");
  EXPECT_EQ(ui.GetFlatBaseContentFromCurrentPage(), framed);
}

TEST_F(Pages, EveryEndOfADialogUnlocksTheFrame) {
  const std::function<void(FlatUI&, FlatBase*)> ends[] = {
      [](FlatUI&, FlatBase* dialog) { Click(Find(dialog, "back")); },
      [](FlatUI&, FlatBase* dialog) {
        delete dialog->GetCurrentPage();
        Click(Find(dialog, "back"));
      },
      [](FlatUI&, FlatBase* dialog) { emit dialog->accepted(); },
      [](FlatUI& ui, FlatBase*) { ui.ClearDialog(); },
      [](FlatUI&, FlatBase* dialog) { delete dialog; }};
  FlatUI ui;
  ui.AddPage(Page("first"));
  ui.AddPage(Page("second"));
  ui.show();
  for (FLATBASE_FLAG look : {FLATBASE_NONE, FLATBASE_COMPACT}) {
    for (const auto& end : ends) {
      auto* dialog = new FlatBase(nullptr, look | FLATBASE_BUTTONS | FLATBASE_BACK_BUTTON);
      dialog->AddTabContent(Page("dialog"));
      ui.ExecuteDialog(dialog);
      EXPECT_FALSE(Find(&ui, "callmenu")->isEnabled());
      end(ui, dialog);
      EXPECT_TRUE(RunUntil([&] { return Find(&ui, "callmenu")->isEnabled(); }));
      EXPECT_TRUE(Find(&ui, "dialog")->isHidden());
      heard.clear();
      ui.ChangePage(1);
      EXPECT_EQ(HeardUpTo("second.activated"), "first.deactivated second.activated");
      ui.ChangePage(0);
    }
  }
}

TEST_F(Pages, ADialogCanBeFollowedByAnotherWhenItEnds) {
  FlatUI ui;
  ui.show();
  auto* first = new FlatBase(nullptr, FLATBASE_BACK_BUTTON);
  first->AddTabContent(Page("first"));
  const QPointer second = new FlatBase;
  QObject::connect(first, &FlatBase::rejected, [&] { ui.ExecuteDialog(second); });
  ui.ExecuteDialog(first);
  Click(Find(first, "back"));
  EXPECT_TRUE(RunUntil([gone = QPointer(first)] { return !gone; }));
  EXPECT_TRUE(second && second->isVisible());
}

TEST_F(Pages, TheSideBarClosesOnAChoiceAndOnAClickOutside) {
  FlatUI ui;
  FlatBaseContent* page = Page("page");
  ui.AddPage(page);
  auto* bar = new FlatSideBar;
  QRadioButton* drives = bar->AddPageMenu("drives", {});
  QRadioButton* quit = bar->AddStaticMenu("quit", {}, "Quit");
  ui.AttachSideBar(bar);
  test::ShowAndActivate(&ui);
  EXPECT_EQ(bar->height(), page->height());

  for (QWidget* target : std::initializer_list<QWidget*>{drives, quit, page}) {
    Click(Find(&ui, "callmenu"));
    ASSERT_TRUE(RunUntil([&] { return bar->x() == 0; }));
    QTest::mouseClick(ui.windowHandle(), Qt::LeftButton, {},
                      target->mapTo(&ui, target == page ? QPoint(500, 50) : QPoint(12, 12)));
    ASSERT_TRUE(RunUntil([&] { return bar->x() == -210; }));
  }
  EXPECT_TRUE(drives->isChecked() && !quit->isChecked());
}

TEST_F(Pages, TheFrameKeepsItsTitleAndItsMenuBarHidden) {
  FlatUI ui;
  auto* page = new FlatBase;
  page->setWindowTitle("Page");
  ui.AddPage(page);
  ui.setWindowTitle("Host");
  ui.show();
  QWidget* bar = Find(&ui, "menubar");
  ui.HideMenubar(true);
  ASSERT_TRUE(RunUntil([&] { return bar->height() == 0; }));
  ui.resize(800, 650);
  for (QWidget* widget : std::initializer_list<QWidget*>{&ui, page}) {
    QEvent change(QEvent::LanguageChange);
    QApplication::sendEvent(widget, &change);
  }
  QApplication::processEvents();
  EXPECT_EQ(bar->height(), 0);
  EXPECT_EQ(Find(&ui, "contents")->height(), 650);
  EXPECT_EQ(ui.windowTitle() + page->windowTitle(), "HostPage");
  ui.ShowMenubar(true);
  EXPECT_TRUE(RunUntil([&] { return bar->height() == 50; }));
}

TEST_F(Pages, TheFloatingWidgetKeepsToItsCorner) {
  FlatUI ui;
  ui.AddPage(new QWidget);
  auto* button = new QPushButton;
  button->resize(100, 40);
  ui.AttachFloatWidget(button);
  ui.AttachFloatDescription(QPixmap(60, 20));
  ui.show();
  ui.resize(800, 650);
  ASSERT_TRUE(RunUntil([&] { return button->pos() == QPoint(670, 530); }));
  EXPECT_EQ(Find<QLabel>(button->parent())->pos(), QPoint(709, 500));
  ui.HideMenubar(false);
  EXPECT_TRUE(RunUntil([&] { return button->pos() == QPoint(670, 580); }));
}

TEST_F(Pages, TheSpinnerTurnsUntilTheLastTaskHasEnded) {
  FlatUI ui;
  ui.show();
  ui.ConcurrentFinished();  // Without a start.
  QWidget* spinner = Find(&ui, "loading");
  QThreadPool pool;
  Semaphore go(0);
  ui.ConcurrentStarted();
  ui.run(&pool, [&] { go.Wait(); });
  QApplication::processEvents();
  const QImage first = spinner->grab().toImage();
  EXPECT_TRUE(RunUntil([&] { return spinner->grab().toImage() != first; }));
  go.Post();
  ASSERT_TRUE(RunUntil([&] { return !ui.findChild<QFutureWatcherBase*>(); }));
  EXPECT_TRUE(spinner->isVisible());
  ui.ConcurrentFinished();
  EXPECT_FALSE(spinner->isVisible());
}

}  // namespace
