// A dialog that is only texts and buttons:
//
//   Alert alert("drives.delete.dialog", texts.driveDeleteTitle(name));
//   alert.Text(texts.driveDeleteBody())
//       .Button("drives.delete.cancel", texts.commonCancel())
//       .Danger("drives.delete.ok", texts.driveDeleteOk());
//   const bool yes = co_await dialogs.Confirm(alert);
#pragma once

#include <vector>

#include "ui/shell/tone.h"
#include "ui/state/view.h"

namespace ui {

struct AlertText {
  Q_GADGET
 public:
  TS_FIELD(QString, text)
  TS_FIELD(QString, tone)  // Of the text; empty for the usual colour.
  TS_FIELD(QString, key)
  TS_FIELD(bool, bold)
  TS_FIELD(int, gap)  // Above it; 0 for the usual 12.
  // With a tone here, the text stands in a warning box of that colour, above an optional small
  // note.
  TS_FIELD(QString, box)
  TS_FIELD(QString, note)
  TS_FIELD(QString, noteTone)
  TS_FIELD(QString, noteKey)
};

struct AlertButton {
  Q_GADGET
 public:
  TS_FIELD(QString, key)
  TS_FIELD(QString, label)
  TS_FIELD(QString, kind)  // Of TsButton.
};

struct Alert {
  Q_GADGET
  Q_PROPERTY(QVariantList texts READ TextList CONSTANT)
  Q_PROPERTY(QVariantList buttons READ ButtonList CONSTANT)

 public:
  Alert() = default;
  Alert(QString key, QString title) : key(std::move(key)), title(std::move(title)) {}

  // Top to bottom, left to right.
  Alert& Text(QString text, QString tone = QString(), QString key = QString());
  Alert& Text(AlertText text);
  Alert& Box(QString text, QString tone = tone::kWarning);
  Alert& Check(QString key, QString label);
  Alert& Button(QString key, QString label);  // A text button.
  Alert& Filled(QString key, QString label);
  Alert& Danger(QString key, QString label);

  TS_FIELD(QString, key)
  TS_FIELD(QString, title)
  TS_FIELD(QString, checkKey)
  TS_FIELD(QString, checkLabel)
  std::vector<AlertText> texts;
  std::vector<AlertButton> buttons;

 private:
  QVariantList TextList() const;
  QVariantList ButtonList() const;
};

struct AlertAnswer {
  QString button;  // Its key; empty when the dialog was dismissed.
  bool checked = false;
};

}  // namespace ui

Q_DECLARE_METATYPE(ui::AlertText)
Q_DECLARE_METATYPE(ui::AlertButton)
Q_DECLARE_METATYPE(ui::Alert)
