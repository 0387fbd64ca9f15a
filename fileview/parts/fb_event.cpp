#include "fileview/parts/fb_event.h"

#include <QCoreApplication>

namespace {

QEvent::Type RegisteredType() {
  static const int type = QEvent::registerEventType();
  return static_cast<QEvent::Type>(type);
}

}  // namespace

QFBEvent::QFBEvent(FBEvent kind, FBPayload payload)
    : QEvent(RegisteredType()), kind(kind), payload(std::move(payload)) {}

void QFBEvent::Post(QObject* receiver, FBEvent kind, FBPayload payload) {
  QCoreApplication::postEvent(receiver, new QFBEvent(kind, std::move(payload)));
}

QFBEvent* QFBEvent::From(QEvent* event) {
  return event->type() == RegisteredType() ? static_cast<QFBEvent*>(event) : nullptr;
}
