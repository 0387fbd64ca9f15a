// The two helpers of a connection form's labelled fields.
#pragma once

#include <QLineEdit>

// As an event filter, tells when its widget is enabled or disabled, by whomever.
class EnableWatcher : public QObject {
  Q_OBJECT

 public:
  using QObject::QObject;

  bool eventFilter(QObject* watched, QEvent* event) override;

 signals:
  void stateChanged();
};

// Can't be left while its validator refuses the text: it says why and takes the focus back.
class QOVLineEdit : public QLineEdit {
  Q_OBJECT

 public:
  using QLineEdit::QLineEdit;

 protected:
  void focusOutEvent(QFocusEvent* event) override;
};
