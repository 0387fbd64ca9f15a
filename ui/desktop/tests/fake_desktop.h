// A desktop that notes what it is asked, and answers what the test has put in.
#pragma once

#include "ui/desktop/desktop.h"

namespace test {

struct FakeDesktop : ui::Desktop {
  FakeDesktop() {
    openPath = noting(opened);
    revealFile = noting(revealed);
    openExternalUrl = noting(addresses);
    openSystemSettings = noting(addresses);
    chooseFiles = [this](QString) { return ui::readyTask(choice); };
    chooseFolder = chooseFile = chooseSavePath = [this](QString) {
      return ui::readyTask(choice.isEmpty() ? std::nullopt : std::optional(choice.first()));
    };
  }
  FakeDesktop(const FakeDesktop&) = delete;

  QStringList opened, revealed, addresses;
  bool opens = true;
  QStringList choice;  // Of the choosers; none is "Cancel".

 private:
  std::function<ui::Task<bool>(QString)> noting(QStringList& list) {
    return [this, &list](QString what) {
      list << what;
      return ui::readyTask(opens);
    };
  }
};

}  // namespace test
