#include "tests/support/qt_support.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QTimer>

#include "common/files.h"
#include "tests/support/support.h"

void PrintTo(const QString& text, std::ostream* out) { *out << '"' << text.toStdString() << '"'; }

namespace test {

bool RunUntil(const std::function<bool()>& condition, std::chrono::milliseconds timeout) {
  const QDeadlineTimer deadline(timeout);
  QTimer wake;  // The condition may come true without an event.
  wake.start(10);
  while (!condition()) {
    if (deadline.hasExpired()) return false;
    QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
  }
  return true;
}

QString PicturePath(const QString& page, const QString& state) {
  const std::string folder = BuildPath("pictures/" + page.toStdString());
  EXPECT_TRUE(CreateDirectoryRecursively(folder));
  return QString::fromStdString(folder) + "/" + state + ".png";
}

}  // namespace test
