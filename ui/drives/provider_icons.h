// The name and the picture of a drive's storage type.
#pragma once

#include "ui/drives/drive.h"
#include "ui/state/view.h"

namespace ui {

// The product's name; made from the type's words where the table of types has none.
QString providerLabel(const QString& type);
QString providerInitials(const QString& text);  // One or two capitals, or "?".
// The address of our picture for the type; empty when there is none.
QString providerIconAsset(const QString& type);

// What ProviderAvatar.qml draws.
struct AvatarView {
  Q_GADGET
 public:
  TS_FIELD(QString, driveId)  // For the control keys.
  TS_FIELD(QString, icon)
  TS_FIELD(QString, initials)
  TS_FIELD(QString, tone)
  TS_FIELD(bool, isLocal)
  TS_FIELD(bool, isTeam)
  bool operator==(const AvatarView&) const = default;
};

// Reads only the id, the type, the colour and the two marks.
AvatarView avatarOf(const Drive& drive);

}  // namespace ui

Q_DECLARE_METATYPE(ui::AvatarView)
