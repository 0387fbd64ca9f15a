// The interface's entry: from the command line to the first screen.
#pragma once

#include <QStringList>

namespace ui {

// What the interface needs of the executable that runs it.
class AppHost {
 public:
  virtual ~AppHost() = default;

  // Makes the application object. Called once, and only by a start that will have a window.
  virtual void launch() = 0;
  virtual void setSecureInputWanted(bool wanted) = 0;
};

// Runs as the user's primary instance or as the upload pop-up; or hands the request to the running
// instance, or does the one thing asked, and ends. `arguments` are without the program's name.
[[noreturn]] void runTsApp(AppHost& host, const QStringList& arguments);

}  // namespace ui
