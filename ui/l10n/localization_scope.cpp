#include "ui/l10n/localization_scope.h"

#include <QCoreApplication>
#include <QLibraryInfo>
#include <QLocale>
#include <QQmlContext>
#include <QQmlEngine>
#include <QTranslator>

#include "ui/l10n/qml_localizations.h"

namespace ui {

LocalizationScope::LocalizationScope(std::vector<Locale> system)
    : system_(std::move(system)), texts_(lookupAppLocalizations(resolveAppLocale(system_))) {
  translateQt();
}

LocalizationScope::~LocalizationScope() = default;

Locale LocalizationScope::locale() const { return localeFromLanguageTag(texts_.localeName()); }

void LocalizationScope::setLocale(const std::optional<Locale>& chosen) {
  const Locale resolved = resolveAppLocale(chosen ? std::vector{*chosen} : system_);
  if (resolved != locale()) setTexts(lookupAppLocalizations(resolved));
}

void LocalizationScope::setTexts(AppLocalizations texts) {
  texts_ = std::move(texts);
  translateQt();
  emit changed();
}

void LocalizationScope::exposeTo(QQmlEngine& engine) const {
  // A new object for each language: every binding that read `l10n` runs again, also one that only
  // calls a function of it.
  const auto expose = [this, &engine] {
    QQmlContext* context = engine.rootContext();
    QObject* previous = context->contextProperty("l10n").value<QObject*>();
    context->setContextProperty("l10n", new QmlLocalizations(texts_, &engine));
    if (previous) previous->deleteLater();
  };
  expose();
  connect(this, &LocalizationScope::changed, &engine, expose);
}

void LocalizationScope::translateQt() {
  qt_texts_.reset();  // Which takes it out of the application.
  if (!QCoreApplication::instance()) return;
  qt_texts_ = std::make_unique<QTranslator>();
  // Qt lacks some of our languages; its dialogs stay English there.
  if (qt_texts_->load(QLocale(texts_.localeName()), "qtbase", "_",
                      QLibraryInfo::location(QLibraryInfo::TranslationsPath))) {
    QCoreApplication::installTranslator(qt_texts_.get());
  }
}

}  // namespace ui
