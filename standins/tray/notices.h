#pragma once

#include <QString>

class QSystemTrayIcon;

namespace tray {

enum class Urgency { kInformation, kCritical };

// Shows the text as it stands: by the icon, or without a tray through the desktop's notifications.
// With neither, nothing happens.
void ShowNotice(QSystemTrayIcon& icon, Urgency urgency, const QString& text);

}  // namespace tray
