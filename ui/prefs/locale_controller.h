// The language that the user has chosen.
#pragma once

#include <optional>

#include "ui/l10n/locale.h"
#include "ui/state/state_holder.h"

namespace ui {

// Nothing when the interface follows the system.
std::optional<Locale> readSavedLocale();

// Starts with the saved choice.
class LocaleController : public StateHolder<std::optional<Locale>> {
 public:
  LocaleController();

  // Switches at once and stores the choice.
  void select(const std::optional<Locale>& locale);
};

}  // namespace ui
