#pragma once

#include <QDialog>
#include <QDialogButtonBox>

#include "widgets/ovui_data.h"

struct OVMessageBoxData;

// A modal box with an icon, a text, buttons and, on request, a pane of details. Text and details
// may be markup: whoever puts a name from elsewhere into them escapes it. GUI thread only.
class TS_VISIBLE OVMessageBox : public QDialog {
  Q_OBJECT

 public:
  using Buttons = QDialogButtonBox::StandardButtons;

  // Each runs a box and returns 1 for a button that accepts, such as Ok or Yes, and else 0.
  // Without a parent the box belongs to the application's main object. C texts are UTF-8.
  static int Message(QString title, QString text, Buttons buttons, QWidget* parent);
  static int Warning(QString title, QString text, Buttons buttons, QWidget* parent);
  static int Error(QString title, QString text, Buttons buttons, QWidget* parent);
  static int Question(QString title, QString text, Buttons buttons, QWidget* parent);
  static int Message(const char* title, const char* text, Buttons buttons, QWidget* parent);
  static int Warning(const char* title, const char* text, Buttons buttons, QWidget* parent);
  static int Error(const char* title, const char* text, Buttons buttons, QWidget* parent);
  static int Question(const char* title, const char* text, Buttons buttons, QWidget* parent);

  explicit OVMessageBox(QWidget* parent = nullptr);  // With Ok and Cancel.

  // A detail that is not empty adds the button that shows it.
  void SetMessage(QString title, QString text, QString detail = {});
  void SetMessage(const char* title, const char* text, const char* detail = "");
  void SetIcon(QPixmap icon);
  void SetButtons(Buttons buttons);

  virtual void TranslateUI() {}

 protected slots:
  virtual void ExpandDetail();

 protected:
  void changeEvent(QEvent* event) override;

 private:
  OVMessageBoxData& d() const;

  OVUIData* const data_;
};
