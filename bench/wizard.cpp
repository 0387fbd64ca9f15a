// Measures the drive wizard in the real window, with the real service and servers:
//   tests/support/sandbox build/tests/bench_wizard
// The event loop's turns are timed by its thread's processor time, drawing included.
#include <QCoreApplication>
#include <QElapsedTimer>
#include <QQuickItem>
#include <ctime>

#include "ui/screens/wizard/tests/wizard_test.h"

namespace test {
namespace {

double ProcessorMs() {
  timespec used;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &used);
  return used.tv_sec * 1e3 + used.tv_nsec / 1e6;
}

class DriveWizard : public WizardTest {
 protected:
  // Times the call that does the storage's work, so that the wizard's own share can be told.
  void SetUp() override {
    ui::ProtocolCalls& calls = wizard().repository.calls;
    calls.create = [this, real = calls.create](auto request) { return Timed(real(request)); };
    calls.command = [this, real = calls.command](int id, ui::ProtocolCommand command) {
      return command.cmd == "list" ? Timed(real(id, command)) : real(id, command);
    };
  }

  template <class T>
  ui::Task<T> Timed(ui::Task<T> call) {
    QElapsedTimer time;
    time.start();
    T answer = co_await call;
    service_ms_ += time.elapsed();
    co_return answer;
  }

  // Runs `start` and then the loop, until `done` and the frame after that.
  void Measure(const QString& what, const std::function<void()>& start,
               const std::function<bool()>& done) {
    service_ms_ = 0;
    double longest = 0;
    const auto turn = [&](const std::function<void()>& work) {
      const double from = ProcessorMs();
      work();
      longest = std::max(longest, ProcessorMs() - from);
    };
    QElapsedTimer time;
    time.start();
    turn(start);
    for (bool finished = false; !finished;) {
      turn([&] { finished = done(); });  // A look at the window may run the loop too.
      if (!finished) turn([] { QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents); });
    }
    turn([this] { ui().flush(); });
    printf("%-24s %5lld ms beyond the service's %5lld; longest turn %3.0f ms\n", qPrintable(what),
           time.elapsed() - service_ms_, service_ms_, longest);
  }

  void MeasureConnecting(const QString& type, const Server& server) {
    ui().wait("drives.add");
    Measure(
        "page", [&] { ui::spawn(wizard().startAddDrive(&wizard())); },
        [&] { return ui().has("driveAdd.page"); });
    ui::DriveAddController& run = *wizard().run();
    Measure(
        type + ": choice to form",
        [&] { ui::spawn(run.selectProtocol(type).then([&] { ui::spawn(run.connect()); })); },
        [&] { return ui().has(field("url.host")); });
    press("driveAdd.cancel");
    fillSignIn(addressOf(server));
    Measure(
        type + ": connect", [&] { ui::spawn(run.closeSubView()); },
        [&] { return !state().in<ui::DriveAddConnecting>(); });
    awaitConnected();
  }

  qint64 service_ms_ = 0;
};

TEST_F(DriveWizard, Sftp) { MeasureConnecting("sftp", Server(ServerKind::kOpenSsh)); }
TEST_F(DriveWizard, Ftp) { MeasureConnecting("ftp", Server(ServerKind::kProFtpd)); }

TEST_F(DriveWizard, WebDavWithTenThousandFolders) {
  constexpr int kFolders = 10'000;
  const Server server(ServerKind::kApache);
  MeasureConnecting("dav", server);
  for (int i = 0; i < kFolders; ++i) {
    std::filesystem::create_directory(server.folder() / ("folder " + std::to_string(i)));
  }
  Measure(
      "10,000 folders", [&] { wizard().run()->setView(ui::DriveAddView::folder); },
      [&] {
        const QQuickItem* tree = ui().find("driveAdd.folder.tree");
        return tree && tree->property("count") == kFolders + 1;
      });
}

}  // namespace
}  // namespace test
