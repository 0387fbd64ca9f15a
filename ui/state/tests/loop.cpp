#include "ui/state/tests/loop.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QStringList>
#include <mutex>

namespace test {
namespace {

std::mutex allowed_mutex;
QStringList allowed_warnings = {
    "XDG_RUNTIME_DIR not set",                     // The sandbox has no session,
    "This plugin does not support",                // and its screen no window manager.
    "stopAnimationDriver: driver is not running",  // Qt's own, when two animations end at once.
};

void failOnWarning(QtMsgType type, const QMessageLogContext&, const QString& message) {
  if (type == QtDebugMsg || type == QtInfoMsg) {
    fprintf(stderr, "%s\n", qUtf8Printable(message));
    return;
  }
  const std::lock_guard lock(allowed_mutex);
  for (const QString& allowed : allowed_warnings) {
    if (message.contains(allowed)) return;
  }
  ADD_FAILURE() << "Qt warns: " << message.toStdString();
}

class StrictWarnings : public testing::Environment {
  void SetUp() override { qInstallMessageHandler(failOnWarning); }
  void TearDown() override {
    settle();
    qInstallMessageHandler(nullptr);
  }
};

[[maybe_unused]] const auto* const kStrict = testing::AddGlobalTestEnvironment(new StrictWarnings);

}  // namespace

void settle() {
  // Each round runs one more link of a chain of flows that wake each other.
  for (int round = 0; round < 32; ++round) {
    QCoreApplication::processEvents();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
  }
}

AllowedWarning::AllowedWarning(QString text) : text_(std::move(text)) {
  const std::lock_guard lock(allowed_mutex);
  allowed_warnings.append(text_);
}

AllowedWarning::~AllowedWarning() {
  const std::lock_guard lock(allowed_mutex);
  allowed_warnings.removeOne(text_);
}

}  // namespace test
