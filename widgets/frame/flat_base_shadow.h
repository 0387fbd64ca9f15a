#pragma once

#include <QWidget>

#include "widgets/ovui_data.h"

// Holds one widget and draws a shadow along its right and bottom edges.
class TS_VISIBLE FlatBaseShadow : public QWidget {
  Q_OBJECT

 public:
  explicit FlatBaseShadow(QWidget* parent = nullptr);

  QWidget* SetWidget(QWidget* widget);  // Returns the one it replaced, which is the caller's again.
  QWidget* GetWidget() const;

 private:
  OVUIData* const data_;
};
