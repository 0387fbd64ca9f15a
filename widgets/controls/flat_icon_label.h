#pragma once

#include <QLabel>

#include "platform/export.h"

// Shows an icon with a white halo that follows its shape. Give it its size before its icon.
class TS_VISIBLE FlatIconLabel : public QLabel {
  Q_OBJECT

 public:
  explicit FlatIconLabel(QWidget* parent = nullptr);

  void setPixmap(const QPixmap& pixmap);
  QPixmap ResizeToFit(const QPixmap& pixmap) const;  // Stretched to the label's size.

 protected:
  void paintEvent(QPaintEvent* event) override;
};
