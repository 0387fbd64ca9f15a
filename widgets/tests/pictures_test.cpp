// States for people to look at.
#include <QApplication>
#include <QLabel>
#include <QRadioButton>
#include <QStyle>
#include <QTextBrowser>

#include "widgets/controls/flat_color_picker.h"
#include "widgets/controls/flat_icon_label.h"
#include "widgets/controls/flat_scroll_area.h"
#include "widgets/dialogs/flat_about.h"
#include "widgets/dialogs/message_box.h"
#include "widgets/dialogs/prompts.h"
#include "widgets/frame/flat_member_info.h"
#include "widgets/frame/flat_side_bar.h"
#include "widgets/frame/flat_ui.h"
#include "widgets/kit/form.h"
#include "widgets/tests/host.h"

namespace {

using test::Find;

using Pictures = test::HostTest;

void Photograph(QWidget&& window, const char* state) {
  window.show();
  test::Photograph(&window, "widgets", state);
}

QWidget* Tile(const QString& name) {
  auto* icon = new FlatIconLabel;
  icon->setFixedSize(40, 40);
  icon->setPixmap(QApplication::style()->standardIcon(QStyle::SP_DriveHDIcon).pixmap(40));
  auto* tile = form::Make<QFrame>("tile");
  tile->setStyleSheet("#tile { background: #4487f2; border-radius: 4px } * { color: white }");
  tile->resize(200, 90);
  return form::Fill(tile, form::Row("", {icon, new QLabel(name)}));
}

TEST_F(Pictures, MainFrame) {
  FlatUI ui;
  auto* tiles = new FlatScrollArea;
  for (const char* name : {"Photos", "Team files", "Backup", "Web server", "Archive", "Home"})
    tiles->Insert(name, Tile(name), name);
  ui.AddPage(tiles);
  auto* bar = new FlatSideBar;
  bar->AddPageMenu("drives", QPixmap(":/ovui/add.png"), "Drives")->setChecked(true);
  bar->AddPageMenu("web", QPixmap(":/ovui/help_web.png"), "Account");
  bar->AddStaticMenu("help", QPixmap(":/ovui/help_2.png"), "Help");
  bar->SetNotifyMessage("Version 4.1.0 is available");
  ui.AttachSideBar(bar);
  ui.GetMemberInfo()->SetMemberInfo("ann@example.org");
  ui.ConcurrentStarted();
  test::ShowAndActivate(&ui);
  test::Photograph(&ui, "widgets", "frame");
  test::Click(Find(&ui, "callmenu"));
  ASSERT_TRUE(test::RunUntil([&] { return bar->x() == 0; }));
  test::Photograph(&ui, "widgets", "frame-side-bar");
}

TEST_F(Pictures, Dialogs) {
  OVMessageBox box;
  box.SetMessage("Tessara3", "The file could not be locked.",
                 "<b>report.pdf</b> is locked by Bob.");
  box.SetIcon(QApplication::style()->standardIcon(QStyle::SP_MessageBoxWarning).pixmap(32));
  box.show();
  EXPECT_FALSE(Find(&box, "detail")->isVisible());
  test::ClickButton(&box, "Detail");
  EXPECT_TRUE(Find(&box, "detail")->isVisible());
  Photograph(std::move(box), "message-box");
  box.close();

  Photograph(OVPassphrase("", ""), "passphrase");
  Photograph(OVUserPassword("", ""), "user-password");
  FlatAbout about;
  Find<QTextBrowser>(&about)->setHtml("Mounts remote storage as <b>local drives</b>.");
  Find<QLabel>(&about, "open_source")->setText("<a href='https://x'>Open source licences</a>");
  Photograph(std::move(about), "about");

  FlatColorPickerButton button;
  for (QRgb color : {0xe5484d, 0xffbb00, 0x30a46c, 0x4487f2, 0x8e4ec6, 0x757575})
    button.AddColor(color, color == 0x30a46c);
  Photograph(FlatColorPicker(&button, nullptr), "colour-picker");
}

TEST(Dark, AllAgain) { test::RepeatInTheDark("*Picture*:Help.*"); }

}  // namespace
