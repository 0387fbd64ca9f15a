#include "ui/protocols/form_translations.h"

#include <QFile>

#include "common/json_object.h"
#include "ui/l10n/locale.h"
#include "ui/log/ts_log.h"
#include "ui/util/json_fields.h"

namespace ui {
namespace {

FormTranslator load(const QString& code) {
  const QString name = code + ".json";
  QFile file(":/ui/assets/i18n/protocol_forms/" + name);
  if (!file.open(QFile::ReadOnly)) return nullptr;
  const auto entries = parseFormTranslations(file.readAll().toStdString());
  if (!entries) {
    TsLog::w("ui", "폼 번역 자산 형식이 다르다 — 원문으로 그린다 file=" + name);
    return nullptr;
  }
  TsLog::m("ui", "폼 번역을 읽었다 file=" + name + " entries=" + QString::number(entries->size()));
  return [entries = *entries](const QString& text) {
    const auto found = entries.find(text);
    return found == entries.end() ? text : found->second;
  };
}

}  // namespace

std::optional<QString> formTranslationLocaleOf(const Locale& locale) {
  const QString language = locale.languageCode().toLower();
  if (language == "en") return std::nullopt;
  if (language != "zh") return language;
  const QString region = locale.region.toUpper();
  const bool traditional =
      locale.script.toLower() == "hant" || region == "TW" || region == "HK" || region == "MO";
  return traditional ? "zh_Hant" : "zh";
}

std::optional<std::map<QString, QString>> parseFormTranslations(const std::string& text) {
  const std::optional<JsonObject> json = JsonObject::Parse(text);
  if (!json || !json->IsObject()) return std::nullopt;
  std::map<QString, QString> entries;
  for (const std::string& key : json->GetKeys()) {
    const JsonObject value = (*json)[key];  // Not a path, though it may hold a "/".
    const QString shown = value.IsText() ? displayTextOf(value) : QString();
    if (!shown.isEmpty()) entries[QString::fromStdString(key)] = shown;
  }
  return entries;
}

FormTranslator formTranslatorFor(const Locale& locale) {
  static std::map<QString, FormTranslator> cache;
  const std::optional<QString> code = formTranslationLocaleOf(locale);
  if (!code) return nullptr;
  if (!cache.contains(*code)) cache[*code] = load(*code);
  return cache[*code];
}

}  // namespace ui
