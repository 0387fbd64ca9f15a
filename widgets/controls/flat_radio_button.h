#pragma once

#include <QRadioButton>

#include "platform/export.h"

// A radio button with its text centred over all of it. With the property "slider" or "colorslider"
// the style sheets draw it as a segment or a swatch.
class TS_VISIBLE FlatRadioButton : public QRadioButton {
  Q_OBJECT

 public:
  explicit FlatRadioButton(QWidget* parent = nullptr);

 protected:
  void paintEvent(QPaintEvent* event) override;
  bool hitButton(const QPoint& position) const override;
};
