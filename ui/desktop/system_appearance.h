// Whether the desktop is dark, followed as it changes. Light until the desktop has answered, and
// where it doesn't say.
#pragma once

#include "ui/state/state_holder.h"

namespace ui {

class SystemAppearance : public StateHolder<bool> {
 public:
  SystemAppearance();
};

}  // namespace ui
