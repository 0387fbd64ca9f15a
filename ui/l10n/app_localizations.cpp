#include "ui/l10n/app_localizations.h"

#include <QFile>
#include <stdexcept>

#include "common/json_object.h"
#include "ui/l10n/message.h"

namespace ui {

// kPlainKeys, kMessageKeys and the accessors with arguments.
#include "ui/l10n/definitions.inc"

namespace {

JsonObject readCatalogue(const QString& locale_name) {
  QFile file(":/ui/l10n/" + locale_name + ".json");
  std::optional<JsonObject> texts;
  if (file.open(QIODevice::ReadOnly)) texts = JsonObject::Parse(file.readAll().toStdString());
  if (!texts) throw std::invalid_argument("cannot read " + file.fileName().toStdString());
  return std::move(*texts);
}

}  // namespace

struct AppLocalizations::Catalogue {
  explicit Catalogue(const QString& name) : localeName(name), rules(name) {}

  QString localeName;
  LocaleRules rules;
  std::vector<QString> plain;     // In the order of kPlainKeys.
  std::vector<Message> messages;  // In the order of kMessageKeys.
};

AppLocalizations::AppLocalizations(const QString& locale_name,
                                   const std::function<QString(const char*)>& text_of) {
  const auto parse = [&](const char* key) {
    const QString text = text_of(key);
    if (text.isEmpty()) throw std::invalid_argument(locale_name.toStdString() + " lacks " + key);
    return Message::parse(text);
  };
  auto catalogue = std::make_shared<Catalogue>(locale_name);
  for (const char* key : kPlainKeys)
    catalogue->plain.push_back(parse(key).format({}, catalogue->rules));
  for (const char* key : kMessageKeys) catalogue->messages.push_back(parse(key));
  catalogue_ = std::move(catalogue);
}

const QString& AppLocalizations::localeName() const { return catalogue_->localeName; }

bool AppLocalizations::rightToLeft() const { return localeName() == QLatin1String("he"); }

const QString& AppLocalizations::plain(int index) const { return catalogue_->plain[index]; }

QString AppLocalizations::format(int index,
                                 std::initializer_list<MessageArgument> arguments) const {
  return catalogue_->messages[index].format(arguments, catalogue_->rules);
}

AppLocalizations lookupAppLocalizations(const Locale& locale) {
  if (!isSupported(locale)) {
    throw std::invalid_argument("AppLocalizations.delegate failed to load unsupported locale \"" +
                                locale.toString().toStdString() + "\".");
  }
  const Locale supported = resolveAppLocale({locale});
  const JsonObject own = readCatalogue(supported.toString());
  // A catalogue for a script leaves out what reads the same in its language's own.
  const JsonObject inherited =
      supported.script.isEmpty() ? JsonObject() : readCatalogue(supported.language);
  return AppLocalizations(supported.toString(), [&](const char* key) {
    return QString::fromStdString(own.TextAt(key, inherited.TextAt(key)));
  });
}

}  // namespace ui
