// The application's icon, name, version and rights holder, as a dialog and as a page. The host
// fills the text browser "webview" and the label "open_source".
#pragma once

#include <QDialog>

#include "widgets/pages/flat_base_content.h"

class TS_VISIBLE FlatAbout : public QDialog {
  Q_OBJECT

 public:
  explicit FlatAbout(QWidget* parent = nullptr, Qt::WindowFlags flags = {});

  virtual void TranslateUI() {}

 protected:
  void changeEvent(QEvent* event) override;
  void paintEvent(QPaintEvent* event) override;

 private:
  OVUIData* const data_;
};

class TS_VISIBLE FlatAboutContent : public FlatBaseContent {
  Q_OBJECT

 public:
  explicit FlatAboutContent(QWidget* parent = nullptr);

  virtual void TranslateUI() {}

 protected:
  void changeEvent(QEvent* event) override;

 private:
  OVUIData* const data_;
};
