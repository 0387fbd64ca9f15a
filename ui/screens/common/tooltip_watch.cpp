#include "ui/screens/common/tooltip_watch.h"

#include <QQuickWindow>
#include <algorithm>

namespace ui {
namespace {

constexpr int kDelayMs = 400;

bool holds(const QQuickItem* item, QPointF in_window) {
  return item->contains(item->mapFromScene(in_window));
}

// The topmost item there that has a tooltip, or else a pop-up that covers what lies below.
QQuickItem* ownerAt(QQuickItem* item, QPointF point) {
  const bool inside = holds(item, point);
  if (!item->isVisible() || (item->clip() && !inside)) return nullptr;
  QList<QQuickItem*> children = item->childItems();
  std::stable_sort(children.begin(), children.end(),
                   [](QQuickItem* a, QQuickItem* b) { return a->z() < b->z(); });
  for (auto child = children.rbegin(); child != children.rend(); ++child) {
    if (QQuickItem* owner = ownerAt(*child, point)) return owner;
  }
  if (!inside) return nullptr;
  return !item->property("tooltip").toString().isEmpty() || item->inherits("QQuickPopupItem")
             ? item
             : nullptr;
}

}  // namespace

void TooltipWatch::itemChange(ItemChange change, const ItemChangeData& data) {
  if (change == ItemSceneChange && data.window) data.window->installEventFilter(this);
  QQuickItem::itemChange(change, data);
}

bool TooltipWatch::eventFilter(QObject*, QEvent* event) {
  switch (event->type()) {
    case QEvent::MouseMove: {
      const auto* move = static_cast<QMouseEvent*>(event);
      pointer_ = move->windowPos();
      if (owner_ && holds(owner_, pointer_)) break;
      hide();
      if (move->buttons() == Qt::NoButton) rest_.start(kDelayMs, this);
      break;
    }
    case QEvent::MouseButtonPress:
    case QEvent::Wheel:
    case QEvent::KeyPress:
    case QEvent::Leave:
    case QEvent::Hide:
      hide();
      break;
    default:
      break;
  }
  return false;
}

void TooltipWatch::timerEvent(QTimerEvent*) {
  rest_.stop();
  QQuickItem* owner = window() ? ownerAt(window()->contentItem(), pointer_) : nullptr;
  if (!owner || owner->property("tooltip").toString().isEmpty()) return;
  owner_ = owner;
  owner_hidden_ = connect(owner, &QQuickItem::visibleChanged, this, &TooltipWatch::hide);
  owner_gone_ = connect(owner, &QObject::destroyed, this, &TooltipWatch::hide);
  text_ = owner->property("tooltip").toString();
  target_ = owner->mapRectToScene(owner->boundingRect());
  if (const double offset = owner->property("verticalOffset").toDouble(); offset > 0) {
    target_ = {target_.x(), target_.center().y() - offset, target_.width(), 2 * offset};
  }
  emit changed();
}

void TooltipWatch::hide() {
  rest_.stop();
  if (text_.isEmpty()) return;
  disconnect(owner_hidden_);
  disconnect(owner_gone_);
  owner_.clear();
  text_.clear();
  emit changed();
}

}  // namespace ui
