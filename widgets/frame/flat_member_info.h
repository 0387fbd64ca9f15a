#pragma once

#include <QWidget>

#include "widgets/ovui_data.h"

class QMenu;

// The signed-in member's name in the menu bar, with the button that opens the member's menu.
class TS_VISIBLE FlatMemberInfo : public QWidget {
  Q_OBJECT

 public:
  explicit FlatMemberInfo(QWidget* parent = nullptr);

  void SetMemberInfo(QString text);
  void SetMenu(QMenu* menu);  // It stays the caller's.

  virtual void TranslateUI() {}

 protected:
  void paintEvent(QPaintEvent* event) override;
  void changeEvent(QEvent* event) override;

 private:
  OVUIData* const data_;
};
