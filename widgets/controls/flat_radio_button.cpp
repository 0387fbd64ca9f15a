#include "widgets/controls/flat_radio_button.h"

#include <QStyleOptionButton>
#include <QStylePainter>

FlatRadioButton::FlatRadioButton(QWidget* parent) : QRadioButton(parent) {}

void FlatRadioButton::paintEvent(QPaintEvent*) {
  QStyleOptionButton option;
  option.initFrom(this);
  if (isDown()) option.state |= QStyle::State_Sunken;
  option.state |= isChecked() ? QStyle::State_On : QStyle::State_Off;

  QStylePainter painter(this);
  painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
  painter.drawPrimitive(QStyle::PE_Widget, option);
  painter.drawControl(QStyle::CE_RadioButton, option);
  painter.drawText(option.rect, Qt::AlignCenter, text());
}

bool FlatRadioButton::hitButton(const QPoint& position) const { return rect().contains(position); }
