// Two shapes that Qt Quick can't draw without a graphics card.
#pragma once

#include <QColor>
#include <QQuickPaintedItem>

namespace ui {

// A ring, of which `part` (0 to 1), clockwise from the top, has `color`.
class Arc : public QQuickPaintedItem {
  Q_OBJECT
  Q_PROPERTY(double part MEMBER part_ NOTIFY changed)
  Q_PROPERTY(double turn MEMBER turn_ NOTIFY changed)  // Moves the start, in degrees.
  Q_PROPERTY(double stroke MEMBER stroke_ NOTIFY changed)
  Q_PROPERTY(QColor color MEMBER color_ NOTIFY changed)
  Q_PROPERTY(QColor track MEMBER track_ NOTIFY changed)

 public:
  Arc();
  void paint(QPainter* painter) override;

 signals:
  void changed();

 private:
  double part_ = 0, turn_ = 0, stroke_ = 2;
  QColor color_, track_;
};

// A rounded box that runs from one colour at its top left to another at its bottom right.
class GradientBox : public QQuickPaintedItem {
  Q_OBJECT
  Q_PROPERTY(QColor from MEMBER from_ NOTIFY changed)
  Q_PROPERTY(QColor to MEMBER to_ NOTIFY changed)
  Q_PROPERTY(double radius MEMBER radius_ NOTIFY changed)

 public:
  GradientBox();
  void paint(QPainter* painter) override;

 signals:
  void changed();

 private:
  QColor from_, to_;
  double radius_ = 0;
};

}  // namespace ui
