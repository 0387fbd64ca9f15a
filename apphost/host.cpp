#include "apphost/host.h"

#include <QApplication>
#include <QQuickWindow>
#include <QSessionManager>
#include <clocale>
#include <stdexcept>

#include "apphost/file_open_forward.h"
#include "apphost/secure_input_switch.h"
#include "common/places.h"
#include "ui/app/app_logging.h"

namespace apphost {

class Host::Application : public QApplication {
 public:
  Application(int& argc, char** argv) : QApplication(argc, argv) {
    std::setlocale(LC_NUMERIC, "C");  // Qt has adopted the user's, and with it decimal commas.
    setQuitOnLastWindowClosed(false);
    installEventFilter(&file_open_);
    connect(this, &QGuiApplication::applicationStateChanged, [this](Qt::ApplicationState state) {
      secureInput.setApplicationActive(state == Qt::ApplicationActive);
    });
    // A desktop that restores its last session would open the window at each log-in. Only our own
    // setting starts us there, and hidden.
    connect(this, &QGuiApplication::saveStateRequest, [](QSessionManager& session) {
      session.setRestartHint(QSessionManager::RestartNever);
    });
  }

  bool notify(QObject* receiver, QEvent* event) override {
    try {
      return QApplication::notify(receiver, event);
    } catch (...) {
      ui::reportUnhandledError(std::current_exception());
      return false;
    }
  }

  // This system has no secure keyboard entry, so its state is only recorded.
  SecureInputSwitch secureInput{[this](bool on) { setProperty("secureEventInput", on); }};

 private:
  FileOpenForward file_open_;
};

Host::Host(char* program) : argv_{program, nullptr} {}

Host::~Host() = default;

void Host::launch() {
  // Qt would abort.
  if (qEnvironmentVariableIsEmpty("DISPLAY") && qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY") &&
      qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM")) {
    throw std::runtime_error("there is no display for its window");
  }
  QApplication::setOrganizationName("Orvel");
  QApplication::setApplicationName("Tessara3");
  QApplication::setApplicationVersion(kProductVersion);
  QApplication::setDesktopFileName("com.orvel.Tessara3");
  QApplication::setAttribute(Qt::AA_EnableHighDpiScaling);
  QApplication::setAttribute(Qt::AA_UseHighDpiPixmaps);
  // It would ask the window to close at a log-out, and cancel the log-out when that refuses.
  QApplication::setFallbackSessionManagementEnabled(false);
  // Without a graphics card, OpenGL takes three times the memory and ten times the processor.
  if (qEnvironmentVariableIsEmpty("QT_QUICK_BACKEND")) {
    QQuickWindow::setSceneGraphBackend(QSGRendererInterface::Software);
  }
  application_ = std::make_unique<Application>(argc_, argv_);
  without_opengl_.settle();
}

void Host::setSecureInputWanted(bool wanted) { application_->secureInput.setWanted(wanted); }

}  // namespace apphost
