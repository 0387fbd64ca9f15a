#include "ui/shell/shell.h"

namespace ui {

Shell::Shell(Clock& clock) : notices(clock) {
  signed_in.Watch(&dialogs, [this] {
    if (signed_in.state()) return;
    // On the next turn, so that the session's screens are gone when their flows get the answer.
    // They would take it for the user's.
    QMetaObject::invokeMethod(&dialogs, &Dialogs::DismissAll, Qt::QueuedConnection);
  });
}

}  // namespace ui
