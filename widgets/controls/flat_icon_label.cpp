#include "widgets/controls/flat_icon_label.h"

#include <QGraphicsPixmapItem>
#include <QPainter>
#include <QPainterPath>

#include "widgets/kit/form.h"

namespace {

template <class Draw>
QPixmap DrawOnCanvas(QSize size, Draw draw) {
  QPixmap canvas(size);
  canvas.fill(Qt::transparent);
  if (canvas.isNull()) return canvas;
  QPainter painter(&canvas);
  painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
  draw(painter);
  painter.end();
  return canvas;
}

}  // namespace

FlatIconLabel::FlatIconLabel(QWidget* parent) : QLabel(parent) {}

QPixmap FlatIconLabel::ResizeToFit(const QPixmap& pixmap) const {
  return DrawOnCanvas(size(), [&](QPainter& painter) { painter.drawPixmap(rect(), pixmap); });
}

void FlatIconLabel::setPixmap(const QPixmap& pixmap) {
  const QPixmap fitted = ResizeToFit(pixmap);
  QGraphicsPixmapItem item(fitted);
  item.setShapeMode(QGraphicsPixmapItem::HeuristicMaskShape);
  const QPainterPath shape = item.shape();

  QPainterPathStroker stroker;
  stroker.setWidth(2);
  stroker.setJoinStyle(Qt::RoundJoin);
  const QPainterPath halo = stroker.createStroke(shape).united(shape);
  QLabel::setPixmap(DrawOnCanvas(size(), [&](QPainter& painter) {
    painter.fillPath(halo, Qt::white);
    painter.strokePath(halo, QPen(Qt::white));
    painter.drawPixmap(0, 0, fitted);
  }));
}

void FlatIconLabel::paintEvent(QPaintEvent* event) {
  form::PaintStyled(this);
  QLabel::paintEvent(event);
}
