// The lines of the drives list, and all that a drive's row shows.
#pragma once

#include <vector>

#include "ui/drives/drives_controller.h"
#include "ui/drives/drives_links.h"
#include "ui/drives/provider_icons.h"
#include "ui/screens/common/menu_entry.h"

namespace ui {

class AppLocalizations;

// A drive, or the header of a group; that of the recently used ones has no state.
struct DriveRowItem {
  const Drive* drive = nullptr;
  std::optional<DriveState> state;
  int count = 0;
};

// The items point into `drives`.
std::vector<DriveRowItem> buildDriveRows(const DriveList& drives, const QString& query,
                                         const QStringList& recentKeys);

struct QuotaView {
  Q_GADGET
 public:
  TS_FIELD(QString, text)  // Empty without a gauge.
  TS_FIELD(double, fraction)
  TS_FIELD(QString, tone)
  bool operator==(const QuotaView&) const = default;
};

struct DriveButton {
  Q_GADGET
 public:
  TS_FIELD(QString, key)
  TS_FIELD(QString, label)
  TS_FIELD(QString, kind)
  TS_FIELD(int, action)  // A DriveAction.
  bool operator==(const DriveButton&) const = default;
};

QuotaView quotaOf(const DriveUsage& usage, const AppLocalizations& texts);

}  // namespace ui

Q_DECLARE_METATYPE(ui::QuotaView)
Q_DECLARE_METATYPE(ui::DriveButton)

namespace ui {

struct DriveRowView {
  Q_GADGET
  Q_PROPERTY(QVariantList buttons READ buttonList CONSTANT)
  Q_PROPERTY(QVariantList menu READ menuList CONSTANT)

 public:
  TS_FIELD(QString, key)
  TS_FIELD(QString, header)  // With one, nothing below counts.

  TS_FIELD(QString, driveId)
  TS_FIELD(ui::AvatarView, avatar)
  TS_FIELD(QString, actionNeeded)
  TS_FIELD(QString, name)
  TS_FIELD(bool, needsPassword)
  TS_FIELD(QString, subtitle)
  TS_FIELD(bool, failed)  // The subtitle tells a failure.
  TS_FIELD(QString, failureTooltip)
  TS_FIELD(bool, offersSettings)
  TS_FIELD(bool, offersOtherName)
  TS_FIELD(QString, slowHint)
  TS_FIELD(QString, slowHintTone)
  TS_FIELD(ui::QuotaView, quota)
  TS_FIELD(QString, status)
  TS_FIELD(QString, statusTone)
  TS_FIELD(bool, pulsing)
  TS_FIELD(bool, busy)
  std::vector<DriveButton> buttons;
  std::vector<MenuEntry> menu;  // The values are DriveMenuActions.

  bool operator==(const DriveRowView&) const = default;

 private:
  QVariantList buttonList() const { return toVariantList(buttons); }
  QVariantList menuList() const { return toVariantList(menu); }
};

// What is known of a drive beside its record.
struct DriveFacts {
  std::optional<MountFailure> failure;
  bool signInRefused = false;
  AccountRole role;
  bool busy = false;
  bool settling = false;
  bool localDiskUnsupported = false;
  std::optional<KillServicesResult> slowUnmount;
};

inline QString driveRowKey(const QString& id) { return "drives.row." + id; }
DriveRowView driveHeaderOf(const DriveRowItem& header, const AppLocalizations& texts);
DriveRowView driveRowOf(const Drive& drive, const DriveFacts& facts, const AppLocalizations& texts);

}  // namespace ui

Q_DECLARE_METATYPE(ui::DriveRowView)
