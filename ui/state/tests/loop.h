// Flows in a test. In a test program that uses any of this, a Qt or QML warning and an error that
// no flow catches fail the test in which they come.
#pragma once

#include <stdexcept>

#include "tests/support/qt_support.h"
#include "ui/state/task.h"

namespace test {

// Runs what has been posted, and what that posts. Waits for no worker and no timer.
void settle();

// Runs the loop until the task has ended. Gives its result or throws its error.
template <class T>
T await(ui::Task<T> task, std::chrono::milliseconds timeout = std::chrono::seconds(60)) {
  if (!RunUntil([&] { return task.isReady(); }, timeout)) {
    throw std::runtime_error("The task did not end in time.");
  }
  return task.operator co_await().await_resume();
}

// While it lives, warnings that contain `text` fail no test.
class AllowedWarning {
 public:
  explicit AllowedWarning(QString text);
  ~AllowedWarning();

 private:
  QString text_;
};

}  // namespace test
