// The language that the user interface speaks now. One for each process, on the interface's thread.
#pragma once

#include <QObject>
#include <memory>
#include <optional>
#include <vector>

#include "ui/l10n/app_localizations.h"

class QQmlEngine;
class QTranslator;

namespace ui {

class LocalizationScope : public QObject {
  Q_OBJECT

 public:
  // Starts in the language of `system`, the user's languages, best first.
  explicit LocalizationScope(std::vector<Locale> system = systemLocales());
  ~LocalizationScope() override;

  // Valid until the next change; copy it to keep it, or to take it to another thread.
  const AppLocalizations& texts() const { return texts_; }
  // The supported locale that the choice was resolved to.
  Locale locale() const;

  // The user's choice, or nothing to follow the system. A language without a catalogue gives
  // English. The new texts are in place when this returns, also in Qt's own dialogs.
  void setLocale(const std::optional<Locale>& chosen);
  // Switches to a catalogue that the caller made.
  void setTexts(AppLocalizations texts);

  // Gives the engine's QML files `l10n`: `l10n.navDrives`, `l10n.drivesSubtitle(2, 1)`,
  // `l10n.localeName` and `l10n.rightToLeft`. Bindings to it follow a change of language.
  // Call it before a file is loaded. Either of the two may end first.
  void exposeTo(QQmlEngine& engine) const;

 signals:
  void changed();

 private:
  void translateQt();

  const std::vector<Locale> system_;
  AppLocalizations texts_;
  std::unique_ptr<QTranslator> qt_texts_;
};

}  // namespace ui
