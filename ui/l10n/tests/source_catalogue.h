// The catalogues as they stand in the source tree.
#pragma once

#include <QString>
#include <map>
#include <string>

namespace test {

using Texts = std::map<std::string, QString>;

// The members of a JSON file of texts. A key that stands twice fails the running test.
Texts readTexts(const std::string& below_checkout);

// ui/l10n/<locale_name>.json, without what it inherits.
Texts readCatalogue(const std::string& locale_name);

}  // namespace test
