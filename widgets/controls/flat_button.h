#pragma once

#include <QPushButton>

#include "platform/export.h"

// The kit's push button; the style sheets give it its look by where it stands.
class TS_VISIBLE FlatButton : public QPushButton {
  Q_OBJECT

 public:
  explicit FlatButton(QWidget* parent = nullptr);

 protected:
  void paintEvent(QPaintEvent* event) override;
};

// A flat button that shows only a square icon and takes no keyboard focus.
inline FlatButton* MakeIconButton(const char* name, const char* image, int side) {
  auto* button = new FlatButton;
  button->setObjectName(name);
  button->setFlat(true);
  button->setFocusPolicy(Qt::NoFocus);
  button->setIcon(QIcon(image));
  button->setIconSize({side, side});
  button->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
  return button;
}
