#pragma once

#include <QStackedWidget>

#include "widgets/ovui_data.h"

// The tab strip of a page window: one button for each stack of pages.
class TS_VISIBLE FlatTab : public QWidget {
  Q_OBJECT

 public:
  explicit FlatTab(QWidget* parent = nullptr);

  // Returns the new button, which bears the title of the stack's first widget. The first one added
  // is activated at once.
  QWidget* AddTab(QStackedWidget* stack);
  void SetText(QString text);  // Of the current button.

 signals:
  void activate(QStackedWidget* obj);

 private:
  OVUIData* const data_;
};
