#pragma once

#include <functional>

namespace apphost {

// Keeps the system's secure keyboard entry on while the interface wants it and the application is
// in front. Each "on" is followed by exactly one "off".
class SecureInputSwitch {
 public:
  explicit SecureInputSwitch(std::function<void(bool on)> turn) : turn_(std::move(turn)) {}
  ~SecureInputSwitch() { setWanted(false); }

  void setWanted(bool wanted) {
    wanted_ = wanted;
    apply();
  }
  void setApplicationActive(bool active) {
    active_ = active;
    apply();
  }

 private:
  void apply() {
    if (enabled_ == (wanted_ && active_)) return;
    enabled_ = !enabled_;
    turn_(enabled_);
  }

  const std::function<void(bool)> turn_;
  bool wanted_ = false;
  bool active_ = false;
  bool enabled_ = false;
};

}  // namespace apphost
