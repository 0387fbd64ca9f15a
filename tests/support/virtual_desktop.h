// A real X server with a window manager, for programs that the test starts. Only inside
// tests/support/sandbox. A step that can't be done fails the running test.
#pragma once

#include <QImage>
#include <optional>
#include <string>
#include <vector>

#include "tests/support/support.h"

namespace test {

// A program that is killed when this ends.
class Process {
 public:
  explicit Process(const std::string& program, const std::vector<std::string>& arguments = {});
  Process(const Process&) = delete;
  ~Process();

  pid_t pid() const { return pid_; }
  bool IsRunning();
  // Its exit status, or 128 and the signal; -1 when it has not ended in time.
  int AwaitExit();
  int Stop(int signal);

 private:
  pid_t pid_;
  int status_ = -1;
};

// Sets DISPLAY while it lives. The screen is 1600 x 1000; a tray lies in its top left corner.
class VirtualDesktop {
 public:
  enum class Tray { kWith, kWithout };

  explicit VirtualDesktop(Tray tray);
  ~VirtualDesktop();

  // What `xdotool` prints for these arguments, trimmed.
  std::string Do(const std::string& arguments) const;
  // The id of that process's window with that title, while it is on the screen; else empty.
  std::string ShownWindow(pid_t pid, const std::string& title) const;
  QImage Picture() const;

 private:
  const TempDir folder_;
  const std::string platform_;
  std::optional<Process> server_, manager_, tray_;
};

}  // namespace test
