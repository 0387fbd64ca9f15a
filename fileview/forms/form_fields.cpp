#include "fileview/forms/form_fields.h"

#include <QCoreApplication>
#include <QFocusEvent>
#include <QPointer>
#include <QValidator>
#include <limits>

#include "widgets/dialogs/message_box.h"
#include "widgets/kit/form.h"

namespace {

QString Complaint(const QValidator* validator) {
  if (auto* pattern = qobject_cast<const QRegExpValidator*>(validator))
    return QString("You have to input like %1").arg(pattern->regExp().pattern());
  auto* range = qobject_cast<const QIntValidator*>(validator);
  if (!range) return {};
  if (range->top() == std::numeric_limits<int>::max())
    return QString("You can not use lower than %1").arg(range->bottom());
  return QString("You have to specify %1 to %2").arg(range->bottom()).arg(range->top());
}

}  // namespace

bool EnableWatcher::eventFilter(QObject* watched, QEvent* event) {
  if (event->type() == QEvent::EnabledChange) emit stateChanged();
  return QObject::eventFilter(watched, event);
}

void QOVLineEdit::focusOutEvent(QFocusEvent* event) {
  // Else the user has not moved on: the window lost the focus, or the field is going away.
  const bool moved_on = event->reason() != Qt::ActiveWindowFocusReason &&
                        event->reason() != Qt::PopupFocusReason && isVisible() && isEnabled();
  if (hasAcceptableInput() || !moved_on) return QLineEdit::focusOutEvent(event);

  const QPointer self(this);
  OVMessageBox::Error(QCoreApplication::applicationName(), form::Literally(Complaint(validator())),
                      QDialogButtonBox::Ok, nullptr);
  if (!self) return;
  setFocus();
  selectAll();
}
