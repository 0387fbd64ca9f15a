#pragma once

#include <QString>
#include <optional>

namespace ui {

class AppLocalizations;

// What the agent is doing at that start-up status, for the sign-in screen and the tray's tooltip.
// Empty once it is ready.
QString bootStatusText(std::optional<int> agent_status, const AppLocalizations& texts);

}  // namespace ui
