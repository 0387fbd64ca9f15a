// Finds the tooltip under a resting pointer. Any item has one that has a text in a property named
// `tooltip`, also while it is disabled; so a row costs no pop-up and no hover area of its own.
#pragma once

#include <QBasicTimer>
#include <QPointer>
#include <QQuickItem>

namespace ui {

class TooltipWatch : public QQuickItem {
  Q_OBJECT
  Q_PROPERTY(QString text MEMBER text_ NOTIFY changed)  // Empty while none is shown.
  // What it belongs to, in the window. An item's `verticalOffset` counts from its middle.
  Q_PROPERTY(QRectF target MEMBER target_ NOTIFY changed)

 signals:
  void changed();

 private:
  void itemChange(ItemChange change, const ItemChangeData& data) override;
  bool eventFilter(QObject* watched, QEvent* event) override;
  void timerEvent(QTimerEvent* event) override;
  void hide();

  QBasicTimer rest_;
  QPointF pointer_;
  QPointer<QQuickItem> owner_;
  QMetaObject::Connection owner_hidden_, owner_gone_;
  QString text_;
  QRectF target_;
};

}  // namespace ui
