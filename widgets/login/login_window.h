#pragma once

#include "widgets/pages/flat_base.h"

class FlatButton;

// A strip of buttons that look like links. Each is named after its caption: in lower case, with
// "_" for a blank.
class TS_VISIBLE OVLoginButtons : public QWidget {
  Q_OBJECT

 public:
  explicit OVLoginButtons(QWidget* parent = nullptr);

  FlatButton* AddLinkButton(QString text, QString url);  // On the left; it opens the address.
  FlatButton* AddButton(QString text);                   // On the right, for the caller to connect.

 private:
  OVUIData* const data_;
};

// The page window for the sign-in page, with such a strip as its button area.
class TS_VISIBLE OVLoginBase : public FlatBase {
  Q_OBJECT

 public:
  explicit OVLoginBase(QWidget* parent = nullptr);

  FlatButton* AddLinkButton(QString text, QString url);
  FlatButton* AddButton(QString text);

  void TranslateUI() override;

 private:
  OVUIData* const data_;
};
