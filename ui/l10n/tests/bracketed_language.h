// A made-up language that shows which texts on a screen did not come from the catalogue.
//
//   scope.setTexts(test::bracketedLanguage());
//   EXPECT_THAT(test::unbracketedTexts(*window.contentItem()), ElementsAre("my drive's name"));
#pragma once

#include <QStringList>

#include "ui/l10n/app_localizations.h"

class QQuickItem;

namespace test {

// English, with every text between "⟦" and "⟧".
ui::AppLocalizations bracketedLanguage();

// The visible texts and placeholders at and below `item` that have letters outside the brackets:
// literals, but also names and other data. Icons, whose texts are their names, are passed over.
QStringList unbracketedTexts(const QQuickItem& item);

}  // namespace test
