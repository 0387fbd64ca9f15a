#include <QAccessible>
#include <QQuickItem>
#include <QQuickWindow>

#include "ui/screens/common/toolkit.h"
#include "ui/tests/window_test.h"

namespace ui {
namespace {

class Controls : public test::WindowTest {
 protected:
  test::Driver& OpenGallery() {
    shell_.sign_in = {"common/tests/Gallery.qml"};
    test::Driver& ui = Open();
    ui.Resize(1100, 760);
    return ui;
  }

  test::Driver& ui_ = OpenGallery();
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
  ui_.Press(Qt::Key_Tab);
  ui_.Wait("on.filled").forceActiveFocus(Qt::TabFocusReason);
  ui_.Tooltip("refresh");
  ui_.Picture("controls", "light");
  theme_mode_.Set(ThemeMode::dark);
  ui_.Type("name", "Typing");
  ui_.Click("on.more");
  ui_.Hover("menu.edit");
  ui_.Picture("controls", "dark");
  ui_.Press(Qt::Key_Escape);
  theme_mode_.Set(ThemeMode::light);
  l10n_.SetLocale(Locale{"he"});
  ui_.Click("on.size");
  ui_.Picture("controls", "mirrored");
}

TEST_F(Controls, TabReachesAllThatIsEnabledAndBringsItIntoSight) {
  ui_.Resize(1100, 600);
  QStringList reached;
  while (!reached.contains("last") && reached.size() < 40) {
    ui_.Press(Qt::Key_Tab);
    reached << ui_.FocusedKey();
  }
  EXPECT_EQ(
      reached.join(' '),
      "back refresh search on.filled on.danger on.outlined on.text on.compact on.busy "
      "on.switch on.stuck on.check on.radio on.size on.more name password wrong retry tile last");
  EXPECT_LT(ui_.Wait("last").mapToScene({0, 32}).y(), 600);
}

TEST_F(Controls, ASwitchShowsTheStateAndNotTheClick) {
  ui_.Click("on.switch");
  ui_.Click("on.stuck");
  EXPECT_EQ(ui_.Property("on.check", "value"), false);
  EXPECT_EQ(ui_.Property("on.stuck", "value"), false);
  ui_.Wait("on.switch").forceActiveFocus();
  ui_.Press(Qt::Key_Space);
  EXPECT_EQ(ui_.Property("on.check", "value"), true);
}

TEST_F(Controls, ADropdownChoosesByPointerAndByKeys) {
  ui_.Choose("on.size", "29 GB");
  EXPECT_EQ(ui_.Text("on.size"), "29 GB");
  ui_.Click("on.size");
  ui_.Wait("on.size.29");
  ui_.Press(Qt::Key_Up);
  ui_.Press(Qt::Key_Return);
  EXPECT_EQ(ui_.Text("on.size"), "28 GB");
  ui_.Wait("gallery").setProperty("size", 77);
  EXPECT_EQ(ui_.Text("on.size"), "");
}

TEST_F(Controls, AMenuClosesByItsButtonByEscapeAndByAChoice) {
  ui_.Type("name", "x");
  ui_.Click("on.more");
  EXPECT_EQ(ui_.Tooltip("menu.copy"), "Locked");
  ui_.Click("on.more");
  EXPECT_FALSE(ui_.Has("menu"));
  ui_.Click("on.more");
  ui_.Press(Qt::Key_Escape);
  EXPECT_FALSE(ui_.Has("menu"));
  EXPECT_EQ(ui_.FocusedKey(), "name");
  ui_.Click("on.more");
  ui_.Press(Qt::Key_Down);
  ui_.Press(Qt::Key_Down);
  ui_.Press(Qt::Key_Return);
  EXPECT_EQ(ui_.Property("gallery", "chosen"), "menu.delete");
  EXPECT_FALSE(ui_.Has("menu"));
}

TEST_F(Controls, AFieldFollowsItsValueAndKeepsTheCursor) {
  ui_.Type("name", "한글 b");
  ui_.Press(Qt::Key_Left);
  ui_.TypeText("xy");
  EXPECT_EQ(ui_.Property("gallery", "name"), "한글 xyb");
  ui_.Press(Qt::Key_A, Qt::ControlModifier);
  ui_.RightClick("name");
  ui_.Click("field.cut");
  ui_.RightClick("search");
  ui_.Click("field.paste");
  EXPECT_EQ(ui_.Text("search"), "한글 xyb");
  ui_.Wait("gallery").setProperty("name", "From outside");
  EXPECT_EQ(ui_.Text("name"), "From outside");
}

TEST_F(Controls, ASecretIsShownOnlyOnRequest) {
  const auto shown = [&] {
    return ui_.Property("password", "input").value<QObject*>()->property("displayText");
  };
  const auto spoken = [&] {
    return QAccessible::queryAccessibleInterface(&ui_.Wait("password.reveal"))
        ->text(QAccessible::Name);
  };
  EXPECT_EQ(shown(), "••••••");
  EXPECT_EQ(spoken(), "Show password");
  ui_.Click("password.reveal");
  EXPECT_EQ(shown(), "secret");
  EXPECT_EQ(spoken(), "Hide password");
}

TEST_F(Controls, TooltipsArePlainAndComeAlsoForDisabledAndCutThings) {
  EXPECT_EQ(ui_.Tooltip("off.outlined"), "<b>Why</b>");
  EXPECT_EQ(ui_.Property("tooltip", "textFormat"), Qt::PlainText);
  EXPECT_EQ(ui_.Tooltip("markup"), ui_.Text("markup"));
  ui_.Hover("on.text");
  EXPECT_FALSE(ui_.Has("tooltip"));
}

TEST_F(Controls, AFormRowStacksBelow360) {
  QQuickItem& row = ui_.Wait("row");
  row.setParentItem(ui_.window().contentItem());
  for (const auto& [width, x] : {std::pair(360, 174), std::pair(359, 0)}) {
    row.setWidth(width);
    ui_.Flush();
    EXPECT_EQ(ui_.Wait("name").mapToItem(&row, {}).x(), x);
  }
}

TEST_F(Controls, TheWheelMovesTheInnermostListAtOnceAndWithinItsEnds) {
  ui_.Wheel("list", 2);
  EXPECT_EQ(ui_.Property("list", "contentY"), 144);
  ui_.Wheel("list", -5);
  EXPECT_EQ(ui_.Property("list", "contentY"), 0);
  ui_.ScrollTo("list", "list.70");
}

TEST_F(Controls, NothingTurnsInAHiddenWindow) {
  QQuickItem& ring = ui_.Wait("ring");
  ASSERT_TRUE(test::RunUntil([&] { return ring.property("turn") != 0; }));
  ui_.window().hide();
  EXPECT_FALSE(
      test::RunUntil([&] { return ring.property("turn") != 0; }, std::chrono::milliseconds(100)));
}

}  // namespace
}  // namespace ui
