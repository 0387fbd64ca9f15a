#include "ui/l10n/tests/source_catalogue.h"

#include <gtest/gtest.h>

#include "common/json_object.h"
#include "tests/support/support.h"

namespace test {

Texts readTexts(const std::string& below_checkout) {
  const std::string source = ReadFile(SourcePath(below_checkout));
  const JsonObject object(source);
  Texts texts;
  for (const std::string& key : object.GetKeys()) {
    EXPECT_TRUE(object[key].IsText()) << key;
    texts[key] = QString::fromStdString(object[key]);
  }
  // The parser keeps the last of two equal keys without a word. Each member has a line of its own.
  EXPECT_EQ(QString::fromStdString(source).count("\n  \""), static_cast<int>(texts.size()))
      << below_checkout << " has a key twice";
  return texts;
}

Texts readCatalogue(const std::string& locale_name) {
  return readTexts("ui/l10n/" + locale_name + ".json");
}

}  // namespace test
