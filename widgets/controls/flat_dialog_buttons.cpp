#include "widgets/controls/flat_dialog_buttons.h"

#include <QEvent>
#include <QLayout>
#include <QPushButton>

FlatDialogButtons::FlatDialogButtons(QWidget* parent) : QDialogButtonBox(parent) {
  RemoveSpacers(true);
}

void FlatDialogButtons::addButton(QAbstractButton* button, ButtonRole role) {
  QDialogButtonBox::addButton(button, role);
  RemoveSpacers(true);
}

QPushButton* FlatDialogButtons::addButton(const QString& text, ButtonRole role) {
  QPushButton* added = QDialogButtonBox::addButton(text, role);
  RemoveSpacers(true);
  return added;
}

QPushButton* FlatDialogButtons::addButton(StandardButton button) {
  QPushButton* added = QDialogButtonBox::addButton(button);
  RemoveSpacers(true);
  return added;
}

void FlatDialogButtons::setStandardButtons(StandardButtons buttons) {
  QDialogButtonBox::setStandardButtons(buttons);
  RemoveSpacers(true);
}

void FlatDialogButtons::RemoveSpacers(bool upper_case) {
  QLayout* row = layout();
  row->setAlignment(Qt::AlignRight);
  for (int index = 0; index < row->count();) {
    if (row->itemAt(index)->spacerItem()) {
      delete row->takeAt(index);
      continue;
    }
    auto* button = qobject_cast<QPushButton*>(row->itemAt(index++)->widget());
    if (upper_case && button) button->setText(button->text().toUpper());
  }
}

bool FlatDialogButtons::event(QEvent* event) {
  const bool handled = QDialogButtonBox::event(event);
  // The base has just put its own captions, or its spacers, back.
  if (event->type() == QEvent::LanguageChange || event->type() == QEvent::StyleChange)
    RemoveSpacers(true);
  return handled;
}

void FlatDialogButtons::resizeEvent(QResizeEvent* event) {
  RemoveSpacers(false);
  QDialogButtonBox::resizeEvent(event);
}
