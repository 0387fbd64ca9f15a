// A host with two windows. It prints "running" and then what each window is told; or, as a second
// start, hands its argument to the running one as the "op" and prints "sent". With "complain"
// a worker shows an error as the account client would, and the box is printed and closed. With
// "speak" it prints the client's locale before and after a change of language.
#include <QLabel>
#include <QTimer>
#include <cstdio>
#include <thread>

#include "common/json_of.h"
#include "fileview/app/ts_application.h"
#include "fileview/app/ts_event.h"

namespace {

void Say(const char* word) {
  puts(word);
  fflush(stdout);
}

class Window : public QWidget {
  void customEvent(QEvent* event) override {
    if (event->type() == TSShowEvent::registeredType() && static_cast<TSShowEvent*>(event)->value())
      Say("show");
    if (event->type() == TSQuitEvent::registeredType()) QApplication::quit();
  }
};

int Complain(TSApplication& application) {
  Window main;
  application.SetMainObject(&main);
  application.setQuitOnLastWindowClosed(false);
  QTimer reader;
  QObject::connect(&reader, &QTimer::timeout, [&] {
    QWidget* box = QApplication::activeModalWidget();
    if (!box || box->parent() != &main) return;
    Say(qPrintable(box->findChild<QLabel*>("message")->text()));
    box->close();
  });
  reader.start(5);
  const std::jthread worker([host = application.AccountHost()] {
    host.show_error("refused");
    Say("went on");
    QMetaObject::invokeMethod(qApp, "quit");
  });
  return QApplication::exec();
}

int Speak(TSApplication& application) {
  const TSCore::Host host = application.AccountHost();
  Say(host.locale().c_str());
  application.GetTranslators()["de"] = new QTranslator(&application);
  application.SwitchTranslators(QLocale::German, QLocale::AnyCountry);
  Say(host.locale().c_str());
  return 0;
}

}  // namespace

int main(int argc, char** argv) {
  setenv("QT_QPA_PLATFORM", "offscreen", 1);
  TSApplication application(argc, argv);
  application.LoadTranslators();
  if (argc > 1 && std::string_view(argv[1]) == "complain") return Complain(application);
  if (argc > 1 && std::string_view(argv[1]) == "speak") return Speak(application);
  if (application.HasInstance()) {
    if (argc < 2 || !application.ConnectIPC()) return 1;
    application.SendMessage(JsonOf({{"op", argv[1]}}));
    Say("sent");
    return 0;
  }
  if (!application.ListenIPC()) return 1;
  const Window first, second;
  Say("running");
  return QApplication::exec();
}
