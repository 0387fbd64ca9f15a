#pragma once

#include <QObject>
#include <functional>

namespace ui {

// Whether that is a text field that is on the screen and hides what is typed.
bool focusIsInObscuredField(const QObject* focused);

// Tells the host when the keyboard focus enters or leaves a password field.
class SecureInputGuard : public QObject {
 public:
  explicit SecureInputGuard(std::function<void(bool)> set_wanted)
      : set_wanted_(std::move(set_wanted)) {}

  // Follows the application's focus from now on. A field may also change without losing the focus,
  // so call update() after each frame.
  void install();
  void update();

 private:
  const std::function<void(bool)> set_wanted_;
  bool sent_ = false;
};

}  // namespace ui
