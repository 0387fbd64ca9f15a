#include "widgets/controls/flat_dialog.h"

#include <QEvent>

FlatDialog::FlatDialog(QWidget* parent, Qt::WindowFlags flags) : QDialog(parent, flags) {}

void FlatDialog::changeEvent(QEvent* event) {
  if (event->type() == QEvent::LanguageChange) TranslateUI();
  QDialog::changeEvent(event);
}
