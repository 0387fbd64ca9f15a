#include "widgets/tests/host.h"

#include <QAbstractButton>
#include <QApplication>
#include <QDesktopServices>
#include <QLineEdit>
#include <QPointer>
#include <QSettings>
#include <QTest>
#include <QTimer>

#include "widgets/ovui.h"

namespace test {
namespace {

constexpr const char* kSchemes[] = {"http", "https", "file"};

QString Plain(QString caption) { return caption.remove('&').toUpper(); }

}  // namespace

HostTest::HostTest() {
  static const bool started = [] {
    QApplication::setOrganizationName("Orvel");
    QApplication::setApplicationName("Tessara3");
    QApplication::setApplicationVersion("4.0.95");
    QApplication::setFont(QFont("Sans Serif", 10));  // A desktop's usual size.
    const bool styled = InitUI();
    QApplication::setWindowIcon(QIcon(":/ovui/add.png"));
    return styled;
  }();
  EXPECT_TRUE(started);
  QSettings().clear();
}

void Click(QWidget* control) {
  ASSERT_TRUE(control->isVisible()) << qPrintable(control->objectName());
  // The left part is the only one that every kind of button answers to.
  QTest::mouseClick(control, Qt::LeftButton, {}, {8, control->height() / 2});
}

void ClickButton(QWidget* root, const QString& caption) {
  for (auto* button : root->findChildren<QAbstractButton*>()) {
    if (button->isVisible() && Plain(button->text()) == Plain(caption)) return Click(button);
  }
  ADD_FAILURE() << "no button " << qPrintable(caption);
  root->close();
}

void Type(QWidget* field, const QString& text) {
  field->setFocus();
  QTest::keyClick(field, Qt::Key_A, Qt::ControlModifier);
  QTest::keyClick(field, Qt::Key_Delete);
  for (const QChar character : text) {
    QKeyEvent press(QEvent::KeyPress, Qt::Key_unknown, {}, QString(character));
    QApplication::sendEvent(field, &press);
  }
}

void ShowAndActivate(QWidget* window) {
  window->show();
  window->activateWindow();
  ASSERT_TRUE(RunUntil([&] { return window->isActiveWindow(); }));
}

void AnswerNextModal(std::function<void(QWidget*)> answer) {
  const auto open = [] {
    QWidget* popup = QApplication::activePopupWidget();
    return popup ? popup : QApplication::activeModalWidget();
  };
  auto* timer = new QTimer(qApp);
  QObject::connect(timer, &QTimer::timeout, timer, [=, former = QPointer(open())] {
    QWidget* window = open();
    if (!window || window == former) return;
    timer->stop();
    timer->deleteLater();
    try {
      answer(window);
    } catch (const std::exception& error) {
      ADD_FAILURE() << error.what();
      window->close();
    }
  });
  timer->start(5);
}

Browser::Browser(std::function<void(const QUrl&)> on_open) : on_open_(std::move(on_open)) {
  for (const char* scheme : kSchemes) QDesktopServices::setUrlHandler(scheme, this, "Open");
}

Browser::~Browser() {
  for (const char* scheme : kSchemes) QDesktopServices::unsetUrlHandler(scheme);
}

void Browser::Open(const QUrl& address) {
  opened << address;
  if (on_open_) on_open_(address);
}

void Photograph(QWidget* widget, const QString& page, const QString& state) {
  QApplication::processEvents();  // Layouts that are due.
  EXPECT_TRUE(widget->grab().save(PicturePath(page, state + (IsDarkMode() ? "-dark" : ""))));
}

void RepeatInTheDark(const std::string& filter) {
  const TempDir desktop;
  WriteFile(desktop / "dbus-send",
            "#!/bin/sh\necho '   variant       variant          uint32 1'\n");
  const platform::ToolResult run =
      Shell("chmod +x " + desktop / "dbus-send" + "; unset GTEST_TOTAL_SHARDS GTEST_SHARD_INDEX; " +
            "PATH=" + desktop.path() + ":$PATH " + platform::ExecutablePath() +
            " --gtest_filter='" + filter + "'");
  EXPECT_EQ(run.status, 0) << run.output;
  EXPECT_THAT(run.output, testing::HasSubstr("Dark Mode"));
}

}  // namespace test
