#include "ui/screens/common/painted_items.h"

#include <QPainter>

namespace ui {

Arc::Arc() {
  setAntialiasing(true);
  connect(this, &Arc::changed, this, [this] { update(); });
}

void Arc::paint(QPainter* painter) {
  constexpr int kDegree = 16;
  const double inset = stroke_ / 2;
  const QRectF ring = boundingRect().adjusted(inset, inset, -inset, -inset);
  painter->setPen(QPen(track_, stroke_));
  painter->drawEllipse(ring);
  painter->setPen(QPen(color_, stroke_, Qt::SolidLine, Qt::RoundCap));
  painter->drawArc(ring, qRound((90 - turn_) * kDegree), qRound(-360 * part_ * kDegree));
}

GradientBox::GradientBox() {
  setAntialiasing(true);
  connect(this, &GradientBox::changed, this, [this] { update(); });
}

void GradientBox::paint(QPainter* painter) {
  QLinearGradient gradient(0, 0, width(), height());
  gradient.setStops({{0, from_}, {1, to_}});
  painter->setPen(Qt::NoPen);
  painter->setBrush(gradient);
  painter->drawRoundedRect(boundingRect(), radius_, radius_);
}

}  // namespace ui
