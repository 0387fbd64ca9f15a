#pragma once

#include <QDialogButtonBox>

#include "platform/export.h"

// A dialog's button row, packed without spacers and with its captions in upper case.
class TS_VISIBLE FlatDialogButtons : public QDialogButtonBox {
  Q_OBJECT

 public:
  explicit FlatDialogButtons(QWidget* parent = nullptr);

  // These hide the base's functions: call them on this class.
  void addButton(QAbstractButton* button, ButtonRole role);
  QPushButton* addButton(const QString& text, ButtonRole role);
  QPushButton* addButton(StandardButton button);
  void setStandardButtons(StandardButtons buttons);

  void RemoveSpacers(bool upper_case);

 protected:
  bool event(QEvent* event) override;
  void resizeEvent(QResizeEvent* event) override;
};
