#include "ui/shell/shell.h"

namespace ui {

Shell::Shell(Clock& clock) : notices(clock) {
  signedIn.watch(&dialogs, [this] {
    if (signedIn.state()) return;
    // On the next turn, so that the session's screens are gone when their flows get the answer.
    // They would take it for the user's.
    QMetaObject::invokeMethod(&dialogs, &Dialogs::dismissAll, Qt::QueuedConnection);
  });
}

}  // namespace ui
