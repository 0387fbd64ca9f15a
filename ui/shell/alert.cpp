#include "ui/shell/alert.h"

namespace ui {

Alert& Alert::Text(QString text, QString tone, QString key) {
  return Text(AlertText{.text = std::move(text), .tone = std::move(tone), .key = std::move(key)});
}

Alert& Alert::Text(AlertText text) {
  texts.push_back(std::move(text));
  return *this;
}

Alert& Alert::Box(QString text, QString tone) {
  return Text(AlertText{.text = std::move(text), .box = std::move(tone)});
}

Alert& Alert::Check(QString key, QString label) {
  checkKey = std::move(key);
  checkLabel = std::move(label);
  return *this;
}

Alert& Alert::Button(QString key, QString label) {
  buttons.push_back({std::move(key), std::move(label), "text"});
  return *this;
}

Alert& Alert::Filled(QString key, QString label) {
  buttons.push_back({std::move(key), std::move(label), "filled"});
  return *this;
}

Alert& Alert::Danger(QString key, QString label) {
  buttons.push_back({std::move(key), std::move(label), "danger"});
  return *this;
}

QVariantList Alert::TextList() const { return ToVariantList(texts); }
QVariantList Alert::ButtonList() const { return ToVariantList(buttons); }

}  // namespace ui
