#include "tests/support/virtual_desktop.h"

#include <gtest/gtest.h>
#include <sys/wait.h>

#include <QtEndian>
#include <csignal>

#include "common/text.h"

namespace test {

Process::Process(const std::string& program, const std::vector<std::string>& arguments)
    : pid_(platform::Spawn(program, arguments)) {
  if (pid_ < 0) throw std::runtime_error("could not start " + program);
}

Process::~Process() { Stop(SIGKILL); }

bool Process::IsRunning() {
  if (int raw = 0; status_ < 0 && waitpid(pid_, &raw, WNOHANG) == pid_) {
    status_ = WIFEXITED(raw) ? WEXITSTATUS(raw) : 128 + WTERMSIG(raw);
  }
  return status_ < 0;
}

int Process::AwaitExit() {
  return Eventually([&] { return !IsRunning(); }) ? status_ : -1;
}

int Process::Stop(int signal) {
  if (IsRunning()) kill(pid_, signal);
  return AwaitExit();
}

VirtualDesktop::VirtualDesktop(Tray tray) : platform_(OrEmpty(getenv("QT_QPA_PLATFORM"))) {
  static int last_display = 0;
  const std::string display = ":" + std::to_string(++last_display);
  setenv("DISPLAY", display.c_str(), 1);
  unsetenv("QT_QPA_PLATFORM");
  const auto await = [](const std::string& command) {
    EXPECT_TRUE(Eventually([&] { return Shell(command).status == 0; })) << command;
  };
  server_.emplace("Xvfb", std::vector<std::string>{display, "-screen", "0", "1600x1000x24", "-dpi",
                                                   "96", "-noreset", "-fbdir", folder_.path()});
  await("xprop -root");
  // It runs the command once it manages windows.
  manager_.emplace("openbox", std::vector<std::string>{"--startup", "touch " + folder_ / "up"});
  await("test -e " + folder_ / "up");
  if (tray == Tray::kWithout) return;
  tray_.emplace("trayer",
                std::vector<std::string>{"--edge", "top", "--align", "left", "--widthtype", "pixel",
                                         "--width", "96", "--height", "24"});
  await("xdotool search --onlyvisible --class trayer");
}

VirtualDesktop::~VirtualDesktop() {
  unsetenv("DISPLAY");
  if (!platform_.empty()) setenv("QT_QPA_PLATFORM", platform_.c_str(), 1);
}

std::string VirtualDesktop::Do(const std::string& arguments) const {
  return Trimmed(Shell("xdotool " + arguments, std::chrono::seconds(30)).output);
}

std::string VirtualDesktop::ShownWindow(pid_t pid, const std::string& title) const {
  const std::string id =
      Do("search --all --onlyvisible --pid " + std::to_string(pid) + " --name '^" + title + "$'");
  return ParseInteger(id) ? id : "";
}

// The server keeps its screen in a file, in the format of xwd.
QImage VirtualDesktop::Picture() const {
  const std::string dump = ReadFile(folder_ / "Xvfb_screen0");
  const auto field = [&](int index) { return qFromBigEndian<qint32>(dump.data() + 4 * index); };
  const int width = field(4), height = field(5), line = field(12);
  const auto* pixels = reinterpret_cast<const uchar*>(dump.data() + dump.size() - height * line);
  return QImage(pixels, width, height, line, QImage::Format_RGB32)
      .convertToFormat(QImage::Format_RGB888);
}

}  // namespace test
