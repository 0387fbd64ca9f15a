#include "ui/l10n/tests/bracketed_language.h"

#include <QFont>
#include <QQuickItem>

#include "ui/l10n/tests/source_catalogue.h"

namespace test {
namespace {

constexpr QChar kOpen = u'⟦';
constexpr QChar kClose = u'⟧';

bool hasLetterOutsideBrackets(const QString& text) {
  int depth = 0;
  for (const QChar character : text) {
    depth += (character == kOpen) - (character == kClose);
    if (depth == 0 && character.isLetter()) return true;
  }
  return false;
}

}  // namespace

ui::AppLocalizations bracketedLanguage() {
  const Texts english = readCatalogue("en");
  return {"en", [&](const char* key) { return kOpen + english.at(key) + kClose; }};
}

QStringList unbracketedTexts(const QQuickItem& item) {
  if (!item.isVisible()) return {};
  QStringList found;
  // Controls draw their captions and placeholders through such items too.
  if (item.inherits("QQuickText") &&
      !item.property("font").value<QFont>().family().startsWith("Material")) {
    const QString text = item.property("text").toString();
    if (hasLetterOutsideBrackets(text)) found += text;
  }
  for (const QQuickItem* child : item.childItems()) found += unbracketedTexts(*child);
  return found;
}

}  // namespace test
