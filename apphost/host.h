#pragma once

#include <memory>

#include "ui/app/run_ts_app.h"
#include "ui/window/without_opengl.h"

namespace apphost {

// The application object and what goes with it, made when the interface asks for it.
class Host : public ui::AppHost {
 public:
  explicit Host(char* program);
  ~Host() override;

  // Throws std::runtime_error when there is no display.
  void launch() override;
  void setSecureInputWanted(bool wanted) override;

 private:
  class Application;

  const ui::WithoutOpenGl without_opengl_;
  // The options are ours: Qt gets to see none of them.
  int argc_ = 1;
  char* argv_[2];
  std::unique_ptr<Application> application_;
};

}  // namespace apphost
