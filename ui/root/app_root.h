// The one place that makes the state holders and hands each what it needs.
#pragma once

#include "ui/root/features.h"

namespace ui {

class MainWindow;

class AppRoot : public Foundation, public Features {
 public:
  explicit AppRoot(Surroundings surroundings);

  // Hidden at first. It must end before the root.
  std::unique_ptr<MainWindow> makeWindow();
};

}  // namespace ui
