// A dialog that is only texts and buttons:
//
//   Alert alert("drives.delete.dialog", texts.driveDeleteTitle(name));
//   alert.withText(texts.driveDeleteBody())
//       .withButton("drives.delete.cancel", texts.commonCancel())
//       .withDanger("drives.delete.ok", texts.driveDeleteOk());
//   const bool yes = co_await dialogs.confirm(alert);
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
  Q_PROPERTY(QVariantList texts READ textList CONSTANT)
  Q_PROPERTY(QVariantList buttons READ buttonList CONSTANT)

 public:
  Alert() = default;
  Alert(QString key, QString title) : key(std::move(key)), title(std::move(title)) {}

  // Top to bottom, left to right.
  Alert& withText(QString text, QString tone = QString(), QString key = QString());
  Alert& withText(AlertText text);
  Alert& withBox(QString text, QString tone = tone::kWarning);
  Alert& withCheck(QString key, QString label);
  Alert& withButton(QString key, QString label);  // A text button.
  Alert& withFilled(QString key, QString label);
  Alert& withDanger(QString key, QString label);

  TS_FIELD(QString, key)
  TS_FIELD(QString, title)
  TS_FIELD(QString, checkKey)
  TS_FIELD(QString, checkLabel)
  std::vector<AlertText> texts;
  std::vector<AlertButton> buttons;

 private:
  QVariantList textList() const;
  QVariantList buttonList() const;
};

struct AlertAnswer {
  QString button;  // Its key; empty when the dialog was dismissed.
  bool checked = false;
};

}  // namespace ui

Q_DECLARE_METATYPE(ui::AlertText)
Q_DECLARE_METATYPE(ui::AlertButton)
Q_DECLARE_METATYPE(ui::Alert)
