#pragma once

#include <QDialog>

#include "platform/export.h"

// A dialog in the kit's colours, for a host to derive from.
class TS_VISIBLE FlatDialog : public QDialog {
  Q_OBJECT

 public:
  explicit FlatDialog(QWidget* parent = nullptr, Qt::WindowFlags flags = {});

  virtual void TranslateUI() {}  // Runs after a change of the language.

 protected:
  void changeEvent(QEvent* event) override;
};
