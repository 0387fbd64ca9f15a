#include "widgets/controls/flat_button.h"

#include "widgets/kit/form.h"

FlatButton::FlatButton(QWidget* parent) : QPushButton(parent) {}

void FlatButton::paintEvent(QPaintEvent* event) {
  form::PaintStyled(this);
  QPushButton::paintEvent(event);
}
