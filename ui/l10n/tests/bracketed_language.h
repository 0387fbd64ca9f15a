// A made-up language that shows which texts on a screen did not come from the catalogue.
//
//   scope.SetTexts(test::BracketedLanguage());
//   EXPECT_THAT(test::UnbracketedTexts(*window.contentItem()), ElementsAre("my drive's name"));
#pragma once

#include <QStringList>

#include "ui/l10n/app_localizations.h"

class QQuickItem;

namespace test {

// English, with every text between "⟦" and "⟧".
ui::AppLocalizations BracketedLanguage();

// The visible texts and placeholders at and below `item` that have letters outside the brackets:
// literals, but also names and other data. Icons, whose texts are their names, are passed over.
QStringList UnbracketedTexts(const QQuickItem& item);

}  // namespace test
