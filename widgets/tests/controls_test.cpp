// The tiles, the colour picker, the message box and the prompts.
#include <QApplication>
#include <QLabel>
#include <QLineEdit>
#include <QPointer>
#include <QTest>

#include "widgets/controls/flat_color_picker.h"
#include "widgets/controls/flat_dialog_buttons.h"
#include "widgets/controls/flat_radio_button.h"
#include "widgets/controls/flat_scroll_area.h"
#include "widgets/dialogs/flat_about.h"
#include "widgets/dialogs/message_box.h"
#include "widgets/dialogs/prompts.h"
#include "widgets/ovui.h"
#include "widgets/tests/host.h"

namespace {

using test::AnswerNextModal;
using test::Click;
using test::ClickButton;
using test::Find;
using test::RunUntil;

using Controls = test::HostTest;

class Tiles : public test::HostTest {
 protected:
  Tiles() { area.show(); }

  void Add(const std::string& key, const std::string& text) {
    auto* tile = new QWidget;
    tile->resize(100, 50);
    area.Insert(key, tile, text);
  }

  QString Places(const std::string& keys) {
    QStringList places;
    for (char key : keys) {
      QWidget* tile = area.GetWidget({key});
      places << (tile && tile->isVisible() ? QString("%1,%2").arg(tile->x()).arg(tile->y()) : "-");
    }
    return places.join(' ');
  }

  FlatScrollArea area;
};

TEST_F(Tiles, WrapWhereTheNextColumnWouldNotFit) {
  for (const char* key : {"1", "2", "3"}) Add(key, "");
  const std::pair<int, const char*> cases[] = {{390, "15,15 145,15 275,15"},
                                               {389, "15,15 145,15 15,109"},
                                               {200, "15,15 15,109 15,203"},
                                               {100, "15,15 15,95 15,175"}};
  for (const auto& [width, places] : cases) {
    area.resize(width, 100);
    area.RapidReposition();
    EXPECT_EQ(Places("123"), places) << width;
  }
  EXPECT_EQ(area.widget()->minimumSize(), QSize(15 + 99 + 44, 175 + 49 + 44));
}

TEST_F(Tiles, FollowSortFilterAndRemoval) {
  area.resize(280, 400);
  Add("1", "b");
  Add("2", "a");
  Add("3", "B");
  Add("4", "\xc3\xa4");
  area.Sort();
  EXPECT_EQ(Places("4321"), "15,15 145,15 15,109 145,109");
  area.Sort([&](auto& a, auto& b) { return area.GetWidget(a) && a < b; });
  EXPECT_EQ(Places("1234"), "15,15 145,15 15,109 145,109");

  area.Filter("xB");
  EXPECT_EQ(Places("23"), "145,15 15,15");
  area.Filter("");

  const QPointer replaced = area.GetWidget("1"), removed = area.GetWidget("2");
  Add("1", "b");
  area.Remove("2");
  area.ChangeID("3", "3");
  area.ChangeID("4", "5");
  EXPECT_EQ(Places("35142"), "15,15 145,15 15,109 - -");
  EXPECT_EQ(area.GetItemCount(), 3);
  EXPECT_TRUE(RunUntil([&] { return !replaced && !removed; }));
  area.Clear();
  EXPECT_TRUE(area.widget()->children().isEmpty());
}

TEST_F(Controls, TheColourPickerClosesOnAChoiceAndOnAClickOutside) {
  QWidget window;
  window.setGeometry(300, 300, 200, 100);
  auto* button = new FlatColorPickerButton(&window);
  button->AddColor(0xffff0000, true);
  button->AddColor(0xffff0000);
  test::ShowAndActivate(&window);
  Click(button);
  EXPECT_EQ(QApplication::activePopupWidget(), nullptr);

  for (QRgb color : {0xff00ff00, 0xff0000ff, 0xff00ffff, 0xffffff00}) button->AddColor(color);
  Click(button);
  QWidget* picker = QApplication::activePopupWidget();
  ASSERT_NE(picker, nullptr);
  const auto swatches = picker->findChildren<FlatRadioButton*>();
  ASSERT_EQ(swatches.size(), 5);
  EXPECT_TRUE(swatches[4]->x() == swatches[0]->x() && swatches[4]->y() > swatches[3]->y());
  QTest::mouseClick(picker, Qt::LeftButton, {}, {2, 2});
  EXPECT_TRUE(picker->isVisible());
  QTest::mouseClick(picker->windowHandle(), Qt::LeftButton, {}, swatches[2]->geometry().center());
  EXPECT_FALSE(picker->isVisible());
  EXPECT_EQ(button->GetSelectedColor(), 0xff0000ff);
  EXPECT_EQ(button->styleSheet(), "background-color: #0000ff;border: 1px solid #0000ff;");

  Click(button);
  picker = QApplication::activePopupWidget();
  ASSERT_NE(picker, nullptr);
  QTest::mouseClick(picker, Qt::LeftButton, {}, {-20, -20});
  EXPECT_FALSE(picker->isVisible());
  EXPECT_EQ(button->GetSelectedColor(), 0xff0000ff);
}

TEST_F(Controls, AMessageBoxAnswersOneOrZero) {
  const auto ask = [] {
    return OVMessageBox::Question("t", "?", QDialogButtonBox::Yes | QDialogButtonBox::No, nullptr);
  };
  AnswerNextModal([](QWidget* box) { ClickButton(box, "Yes"); });
  EXPECT_EQ(ask(), 1);
  AnswerNextModal([](QWidget* box) { ClickButton(box, "No"); });
  EXPECT_EQ(ask(), 0);
  AnswerNextModal([](QWidget* box) { QTest::keyClick(box, Qt::Key_Escape); });
  EXPECT_EQ(ask(), 0);

  auto* parent = new QWidget;
  AnswerNextModal([&](QWidget*) { delete parent; });
  EXPECT_EQ(OVMessageBox::Error("t", "!", QDialogButtonBox::Ok, parent), 0);
}

TEST_F(Controls, PromptsGiveUtf8OrLeaveTheAnswersAlone) {
  std::string user = "old", password = "old";
  const auto answer = [](const char* button) {
    AnswerNextModal([button](QWidget* prompt) {
      EXPECT_EQ(Find<QLabel>(prompt, "label_user")->text(), "Key");
      EXPECT_EQ(Find<QLineEdit>(prompt, "lineEdit_password")->echoMode(), QLineEdit::Password);
      test::Type(Find(prompt, "lineEdit_user"), "Zoë");
      ClickButton(prompt, button);
    });
  };
  answer("Cancel");
  EXPECT_FALSE(OVUserPassword::Retrieve(nullptr, "Key", "", user, password));
  EXPECT_EQ(user + password, "oldold");
  answer("Ok");
  EXPECT_TRUE(OVUserPassword::Retrieve(nullptr, "Key", "", user, password));
  EXPECT_EQ(user + password, "Zoë");

  AnswerNextModal([](QWidget* prompt) {
    EXPECT_EQ(prompt->windowTitle(), "Passphrase");
    test::Type(Find(prompt, "lineEdit"), "123");
    ClickButton(prompt, "Ok");
  });
  EXPECT_TRUE(OVPassphrase::Retrieve(nullptr, "", "2FA Code", password));
  EXPECT_EQ(password, "123");
}

TEST_F(Controls, AChangeOfLanguageKeepsWhatWasFilledIn) {
  FlatAbout about;
  OVMessageBox box;
  box.SetMessage("Title", "Text");
  QEvent change(QEvent::LanguageChange);
  QApplication::sendEvent(&about, &change);
  QApplication::sendEvent(&box, &change);
  EXPECT_EQ(Find<QLabel>(&about, "version")->text(), "Version 4.0.95");
  EXPECT_EQ(Find<QLabel>(&box, "message")->text(), "Text");
  EXPECT_EQ(Find<FlatDialogButtons>(&box)->button(QDialogButtonBox::Cancel)->text(), "CANCEL");
}

TEST_F(Controls, StyleFragmentsJoinTheBaseSheet) {
  const QString base = qApp->styleSheet();
  AddStyleSheet("host", "A {}");
  AddStyleSheet("host", "B {}");
  EXPECT_EQ(qApp->styleSheet().remove(base + "\n"), "B {}\n");
  RemoveStyleSheet("host");
  EXPECT_EQ(qApp->styleSheet(), base + "\n");
}

}  // namespace
