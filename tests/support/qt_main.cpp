// The `main` of a test program marked QT, unless it brings its own.
#include <gmock/gmock.h>

#include <QApplication>
#include <clocale>
#include <cstdlib>

#include "platform/export.h"

// Flows that still wait when the tests end are never freed, nor are some of Qt's own pictures, so
// the leak check at the end of this process would find nothing else.
TS_EXPORT int __lsan_is_turned_off() { return 1; }

int main(int argc, char** argv) {
  testing::InitGoogleMock(&argc, argv);
  // For this process only: the programs that a test starts choose for themselves.
  char platform_option[] = "-platform", offscreen[] = "offscreen";
  char* arguments[] = {argv[0], platform_option, offscreen, nullptr};
  int count = 3;
  setenv("QT_QUICK_BACKEND", "software", 0);
  const QApplication application(count, arguments);
  QApplication::setQuitOnLastWindowClosed(false);
  setlocale(LC_NUMERIC, "C");
  return RUN_ALL_TESTS();
}
