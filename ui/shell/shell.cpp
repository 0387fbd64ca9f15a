#include "ui/shell/shell.h"

namespace ui {

Shell::Shell(Clock& clock) : notices(clock) {
  signed_in.Watch(&dialogs, [this] {
    if (!signed_in.state()) dialogs.DismissAll();
  });
}

}  // namespace ui
