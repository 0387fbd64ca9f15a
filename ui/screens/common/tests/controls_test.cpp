#include <QAccessible>
#include <QQuickItem>
#include <QQuickWindow>

#include "ui/screens/common/toolkit.h"
#include "ui/tests/window_test.h"

namespace ui {
namespace {

class Controls : public test::WindowTest {
 protected:
  test::Driver& openGallery() {
    shell_.signIn = {"common/tests/Gallery.qml"};
    test::Driver& ui = open();
    ui.resize(1100, 760);
    return ui;
  }

  test::Driver& ui_ = openGallery();
};

TEST(AccessibleName, SaysLabelAndTooltipButNothingTwice) {
  const char* const cases[][3] = {{"Save", "", "Save"},
                                  {"", "Refresh", "Refresh"},
                                  {"Save all", "Save", "Save all"},
                                  {"A", "A\nB", "A\nB"},
                                  {"A", "AB", "A\nAB"}};
  for (const auto& [label, tooltip, name] : cases)
    EXPECT_EQ(labelWithTooltip(label, tooltip), name);
}

TEST_F(Controls, LookRight) {
  ui_.press(Qt::Key_Tab);
  ui_.wait("on.filled").forceActiveFocus(Qt::TabFocusReason);
  ui_.tooltip("refresh");
  ui_.picture("controls", "light");
  theme_mode_.set(ThemeMode::dark);
  ui_.type("name", "Typing");
  ui_.click("on.more");
  ui_.hover("menu.edit");
  ui_.picture("controls", "dark");
  ui_.press(Qt::Key_Escape);
  theme_mode_.set(ThemeMode::light);
  l10n_.setLocale(Locale{"he"});
  ui_.click("on.size");
  ui_.picture("controls", "mirrored");
}

TEST_F(Controls, TabReachesAllThatIsEnabledAndBringsItIntoSight) {
  ui_.resize(1100, 600);
  QStringList reached;
  while (!reached.contains("last") && reached.size() < 40) {
    ui_.press(Qt::Key_Tab);
    reached << ui_.focusedKey();
  }
  EXPECT_EQ(
      reached.join(' '),
      "back refresh search on.filled on.danger on.outlined on.text on.compact on.busy "
      "on.switch on.stuck on.check on.radio on.size on.more name password wrong retry tile last");
  EXPECT_LT(ui_.wait("last").mapToScene({0, 32}).y(), 600);
}

TEST_F(Controls, ASwitchShowsTheStateAndNotTheClick) {
  ui_.click("on.switch");
  ui_.click("on.stuck");
  EXPECT_EQ(ui_.property("on.check", "value"), false);
  EXPECT_EQ(ui_.property("on.stuck", "value"), false);
  ui_.wait("on.switch").forceActiveFocus();
  ui_.press(Qt::Key_Space);
  EXPECT_EQ(ui_.property("on.check", "value"), true);
}

TEST_F(Controls, ADropdownChoosesByPointerAndByKeys) {
  ui_.choose("on.size", "29 GB");
  EXPECT_EQ(ui_.text("on.size"), "29 GB");
  ui_.click("on.size");
  ui_.wait("on.size.29");
  ui_.press(Qt::Key_Up);
  ui_.press(Qt::Key_Return);
  EXPECT_EQ(ui_.text("on.size"), "28 GB");
  ui_.wait("gallery").setProperty("size", 77);
  EXPECT_EQ(ui_.text("on.size"), "");
}

TEST_F(Controls, AMenuClosesByItsButtonByEscapeAndByAChoice) {
  ui_.type("name", "x");
  ui_.click("on.more");
  EXPECT_EQ(ui_.tooltip("menu.copy"), "Locked");
  ui_.click("on.more");
  EXPECT_FALSE(ui_.has("menu"));
  ui_.click("on.more");
  ui_.press(Qt::Key_Escape);
  EXPECT_FALSE(ui_.has("menu"));
  EXPECT_EQ(ui_.focusedKey(), "name");
  ui_.click("on.more");
  ui_.press(Qt::Key_Down);
  ui_.press(Qt::Key_Down);
  ui_.press(Qt::Key_Return);
  EXPECT_EQ(ui_.property("gallery", "chosen"), "menu.delete");
  EXPECT_FALSE(ui_.has("menu"));
}

TEST_F(Controls, AFieldFollowsItsValueAndKeepsTheCursor) {
  ui_.type("name", "한글 b");
  ui_.press(Qt::Key_Left);
  ui_.typeText("xy");
  EXPECT_EQ(ui_.property("gallery", "name"), "한글 xyb");
  ui_.press(Qt::Key_A, Qt::ControlModifier);
  ui_.rightClick("name");
  ui_.click("field.cut");
  ui_.rightClick("search");
  ui_.click("field.paste");
  EXPECT_EQ(ui_.text("search"), "한글 xyb");
  ui_.wait("gallery").setProperty("name", "From outside");
  EXPECT_EQ(ui_.text("name"), "From outside");
}

TEST_F(Controls, ASecretIsShownOnlyOnRequest) {
  const auto shown = [&] {
    return ui_.property("password", "input").value<QObject*>()->property("displayText");
  };
  const auto spoken = [&] {
    return QAccessible::queryAccessibleInterface(&ui_.wait("password.reveal"))
        ->text(QAccessible::Name);
  };
  EXPECT_EQ(shown(), "••••••");
  EXPECT_EQ(spoken(), "Show password");
  ui_.click("password.reveal");
  EXPECT_EQ(shown(), "secret");
  EXPECT_EQ(spoken(), "Hide password");
}

TEST_F(Controls, TooltipsArePlainAndComeAlsoForDisabledAndCutThings) {
  EXPECT_EQ(ui_.tooltip("off.outlined"), "<b>Why</b>");
  EXPECT_EQ(ui_.property("tooltip", "textFormat"), Qt::PlainText);
  EXPECT_EQ(ui_.tooltip("markup"), ui_.text("markup"));
  ui_.hover("on.text");
  EXPECT_FALSE(ui_.has("tooltip"));
}

TEST_F(Controls, AFormRowStacksBelow360) {
  QQuickItem& row = ui_.wait("row");
  row.setParentItem(ui_.window().contentItem());
  for (const auto& [width, x] : {std::pair(360, 174), std::pair(359, 0)}) {
    row.setWidth(width);
    ui_.flush();
    EXPECT_EQ(ui_.wait("name").mapToItem(&row, {}).x(), x);
  }
}

TEST_F(Controls, TheWheelMovesTheInnermostListAtOnceAndWithinItsEnds) {
  ui_.wheel("list", 2);
  EXPECT_EQ(ui_.property("list", "contentY"), 144);
  ui_.wheel("list", -5);
  EXPECT_EQ(ui_.property("list", "contentY"), 0);
  ui_.scrollTo("list", "list.70");
}

TEST_F(Controls, NothingTurnsInAHiddenWindow) {
  QQuickItem& ring = ui_.wait("ring");
  ASSERT_TRUE(test::RunUntil([&] { return ring.property("turn") != 0; }));
  ui_.window().hide();
  EXPECT_FALSE(
      test::RunUntil([&] { return ring.property("turn") != 0; }, std::chrono::milliseconds(100)));
}

}  // namespace
}  // namespace ui
