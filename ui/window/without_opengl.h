#pragma once

namespace ui {

// Qt loads the OpenGL driver with its first window, also where nothing is drawn with it; without a
// graphics card that takes 50 MB. This keeps it from doing so, unless the user has chosen a driver
// or a renderer. Make it first in `main`, before there are threads.
class WithoutOpenGl {
 public:
  WithoutOpenGl();

  // Call it once the application object exists: the programs that we start must not inherit the
  // setting.
  void settle() const;

 private:
  const bool applies_;
};

}  // namespace ui
