// The connectors describe their forms in English; the assets hold a file for each other language.
#pragma once

#include "ui/protocols/form_schema.h"

namespace ui {

struct Locale;

// The name of the language's file; nothing for English.
std::optional<QString> formTranslationLocaleOf(const Locale& locale);

// Nothing unless the text is a JSON object.
std::optional<std::map<QString, QString>> parseFormTranslations(const std::string& text);

// Empty for English, and for a language without a usable file. Each file is read once; it is part
// of the program, so nothing is waited for. Event loop only.
FormTranslator formTranslatorFor(const Locale& locale);

}  // namespace ui
