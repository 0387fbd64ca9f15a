// Tessara_helper: the product's icon in the desktop's tray. The interface starts it, without
// arguments; it lives on until its own Quit or a SIGTERM.
#include <QApplication>
#include <cstdio>

#include "platform/process.h"
#include "standins/tray/tray_helper.h"
#include "ui/window/without_opengl.h"

namespace {

// Qt learns late that a closed menu has lost the keyboard, and would then close the next one. While
// a menu is open it holds keyboard and mouse, so nothing else makes this program inactive.
class Application : public QApplication {
 public:
  using QApplication::QApplication;

  bool notify(QObject* receiver, QEvent* event) override {
    return event->type() == QEvent::ApplicationDeactivate || QApplication::notify(receiver, event);
  }
};

}  // namespace

int main(int argc, char** argv) {
  const ui::WithoutOpenGl without_opengl;
  platform::KeepHeapCompact();
  QApplication::setApplicationName("Tessara");
  QApplication::setAttribute(Qt::AA_EnableHighDpiScaling);
  QApplication::setAttribute(Qt::AA_DisableSessionManager);
  const Application application(argc, argv);
  without_opengl.settle();
  QApplication::setQuitOnLastWindowClosed(false);
  try {
    const tray::TrayHelper helper;
    std::quick_exit(QApplication::exec());  // A worker may be waiting for the service.
  } catch (const ui::HelperSocketBusy&) {
    return 0;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "Tessara_helper: %s\n", error.what());
    return 1;
  }
}
