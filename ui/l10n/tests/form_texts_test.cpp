// The translations of the connectors' forms against the connectors that are shipped.

#include <dlfcn.h>
#include <gmock/gmock.h>

#include <QRegularExpression>
#include <filesystem>
#include <set>

#include "common/connector_library.h"
#include "common/json_object.h"
#include "tests/support/support.h"
#include "ui/l10n/app_localizations.h"
#include "ui/l10n/tests/source_catalogue.h"

namespace ui {
namespace {

void collectCaptions(const JsonObject& value, std::set<std::string>& captions) {
  if (!value.IsObject()) return;
  for (const char* name : {"label", "text", "help", "label_hours", "label_mins"}) {
    if (value[name].IsText() && !value.TextAt(name).empty()) captions.insert(value.TextAt(name));
  }
  for (const std::string& name : value.GetKeys()) collectCaptions(value[name], captions);
}

std::set<std::string> captionsOfAllConnectors() {
  std::set<std::string> captions;
  for (const auto& entry : std::filesystem::directory_iterator(test::BundlePath("Frameworks"))) {
    const std::string name = entry.path().filename();
    if (!name.starts_with("libstore_") || !name.ends_with(".dylib")) continue;
    void* handle = dlopen(entry.path().c_str(), RTLD_NOW | RTLD_NODELETE);
    if (!handle) throw std::runtime_error(dlerror());
    const ConnectorLibrary connector(handle, entry.path());
    for (const auto& form : {connector.AuthForm(""), connector.OptionForm()}) {
      if (form) collectCaptions(JsonObject(*form), captions);
    }
  }
  return captions;
}

TEST(FormTextsTest, EachLanguageTranslatesExactlyTheConnectorsCaptions) {
  const std::set<std::string> captions = captionsOfAllConnectors();
  const QRegularExpression three_words("\\S+ \\S+ \\S");
  for (const Locale& locale : supportedLocales()) {
    if (locale == Locale{"en"}) continue;
    const std::string language = locale.toString().toStdString();
    SCOPED_TRACE(language);
    test::Texts texts = test::readTexts("ui/assets/i18n/protocol_forms/" + language + ".json");
    std::set<std::string> translated;
    for (const auto& [english, text] : texts) {
      translated.insert(english);
      EXPECT_FALSE(text.isEmpty() || (text.toStdString() == english && text.contains(three_words)))
          << english;
    }
    EXPECT_THAT(translated, testing::ContainerEq(captions));
    // The error text sends the user to that check box.
    EXPECT_TRUE(lookupAppLocalizations(locale).mountErrorServerCertInvalid().contains(
        texts["Ignore certificate errors (self-signed certificate)"]));
  }
}

}  // namespace
}  // namespace ui
