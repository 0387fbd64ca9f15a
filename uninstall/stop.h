#pragma once

#include <stdexcept>

namespace uninstall {

// Ends the program. Its text is for the user; nothing is undone.
struct Stop : std::runtime_error {
  using std::runtime_error::runtime_error;
};

}  // namespace uninstall
