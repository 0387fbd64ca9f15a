#pragma once

#include <QWidget>

#include "widgets/ovui_data.h"

struct FlatMenuBarData;

// The bar across the top of the main frame. The host reaches its controls by their names:
// "callmenu", "memberinfo", "searchform", "search" and "help".
class TS_VISIBLE FlatMenuBar : public QWidget {
  Q_OBJECT

 public:
  static constexpr int kHeight = 50;

  explicit FlatMenuBar(QWidget* parent = nullptr);

  void SetNotifyMessage(QString text);
  void HideNotifyMessage();

  // The spinner turns until each start has had its release.
  void SetLoading();
  void ReleaseLoading();

  virtual void TranslateUI() {}

 signals:
  void help();  // No longer once the dynamic help has taken the button over.

 protected:
  void paintEvent(QPaintEvent* event) override;
  void changeEvent(QEvent* event) override;

 private:
  FlatMenuBarData& d() const;

  OVUIData* const data_;
};
