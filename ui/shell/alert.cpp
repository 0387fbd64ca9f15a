#include "ui/shell/alert.h"

namespace ui {

Alert& Alert::withText(QString text, QString tone, QString key) {
  return withText(
      AlertText{.text = std::move(text), .tone = std::move(tone), .key = std::move(key)});
}

Alert& Alert::withText(AlertText text) {
  texts.push_back(std::move(text));
  return *this;
}

Alert& Alert::withBox(QString text, QString tone) {
  return withText(AlertText{.text = std::move(text), .box = std::move(tone)});
}

Alert& Alert::withCheck(QString key, QString label) {
  checkKey = std::move(key);
  checkLabel = std::move(label);
  return *this;
}

Alert& Alert::withButton(QString key, QString label) {
  buttons.push_back({std::move(key), std::move(label), "text"});
  return *this;
}

Alert& Alert::withFilled(QString key, QString label) {
  buttons.push_back({std::move(key), std::move(label), "filled"});
  return *this;
}

Alert& Alert::withDanger(QString key, QString label) {
  buttons.push_back({std::move(key), std::move(label), "danger"});
  return *this;
}

QVariantList Alert::textList() const { return toVariantList(texts); }
QVariantList Alert::buttonList() const { return toVariantList(buttons); }

}  // namespace ui
