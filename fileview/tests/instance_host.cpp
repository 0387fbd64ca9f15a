// A host with two windows. It prints "running" and then what each window is told; or, as a second
// start, hands its argument to the running one as the "op" and prints "sent".
#include <QWidget>
#include <cstdio>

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

}  // namespace

int main(int argc, char** argv) {
  setenv("QT_QPA_PLATFORM", "offscreen", 1);
  TSApplication application(argc, argv);
  application.LoadTranslators();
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
