// Shows what a window holds now in every language.
#pragma once

#include <QString>

namespace ui {
class LocalizationScope;
}

namespace test {

class Driver;

// Switches the open screen through the 25 catalogues in the smallest window, and back. The running
// test fails on a text of ours that is cut or leaves its place, and on one that stands in a QML
// file and not in the catalogue. Names and other data may be cut; so may what keeps the language
// that it was made in, as an Alert does. Seven languages leave a picture,
// build/pictures/languages/<state>-<language>.png.
void expectFitsInEveryLanguage(Driver& ui, ui::LocalizationScope& l10n, const QString& state);

}  // namespace test
