// What the browse page's QML files draw, and how that follows from the state.
#pragma once

#include "ui/browse/file_entry.h"
#include "ui/drives/provider_icons.h"
#include "ui/screens/common/menu_entry.h"

namespace ui {

class AppLocalizations;
class BrowseHost;
struct ActionAvailability;
struct BrowserState;
struct DriveLockState;

struct DriveCardView {
  Q_GADGET
 public:
  TS_FIELD(QString, guid)  // Empty for no drive.
  TS_FIELD(QString, name)
  TS_FIELD(QString, subtitle)
  TS_FIELD(QString, stateLabel)
  TS_FIELD(QString, stateTone)
  TS_FIELD(ui::AvatarView, avatar)
  bool operator==(const DriveCardView&) const = default;
};

struct CrumbView {
  Q_GADGET
 public:
  TS_FIELD(QString, key)
  TS_FIELD(QString, text)
  TS_FIELD(QString, path)
  TS_FIELD(int, depth)  // -1 for the ellipsis.
  TS_FIELD(bool, current)
  bool operator==(const CrumbView&) const = default;
};

struct LockRowView {
  Q_GADGET
 public:
  TS_FIELD(QString, key)  // The server path.
  TS_FIELD(QString, name)
  TS_FIELD(QString, owner)
  TS_FIELD(QString, device)
  TS_FIELD(bool, ownAccount)
  TS_FIELD(bool, mine)
  TS_FIELD(bool, missing)
  TS_FIELD(bool, canGoTo)
  bool operator==(const LockRowView&) const = default;
};

struct BrowsePageView {
  Q_GADGET
 public:
  TS_FIELD(bool, launcher)
  TS_FIELD(QString, body)  // "signIn", "connecting", "failed" or "table".
  TS_FIELD(QString, error)
  TS_FIELD(QString, dropLocation)

  TS_FIELD(bool, folderReady)
  TS_FIELD(bool, canDownload)
  TS_FIELD(bool, canRename)
  TS_FIELD(bool, canMove)
  TS_FIELD(bool, canDelete)
  TS_FIELD(QString, renameTooltip)
  TS_FIELD(QString, moveTooltip)
  TS_FIELD(QString, deleteTooltip)

  TS_FIELD(bool, showLockButton)
  TS_FIELD(bool, locksReady)
  TS_FIELD(bool, locksLoading)
  TS_FIELD(QString, lockBadge)
  TS_FIELD(bool, showLockPanel)

  TS_FIELD(QString, sortField)
  TS_FIELD(bool, ascending)
  TS_FIELD(bool, empty)
  TS_FIELD(bool, busy)
  TS_FIELD(bool, allSelected)
  TS_FIELD(bool, someSelected)
  // Each is empty when it is not to be shown.
  TS_FIELD(QString, truncated)
  TS_FIELD(QString, status)
  TS_FIELD(QString, transfers)
  TS_FIELD(QString, selected)
  TS_FIELD(QString, locked)
  bool operator==(const BrowsePageView&) const = default;
};

// Without the "…" that promises a dialog.
QString browseTooltipLabel(QString text);

DriveCardView driveCardOf(const AppLocalizations& texts, const Drive& drive);
std::vector<CrumbView> browseCrumbsOf(const QString& rootLabel, const QString& path);
std::vector<LockRowView> buildLockedFileRows(const AppLocalizations& texts,
                                             const DriveLockState& locks,
                                             const QSet<QString>& missing);
BrowsePageView browsePageViewOf(const AppLocalizations& texts, const BrowseHost& host,
                                const FileEntries& visible);

// Each entry's `value` is its command, as BrowsePageModel::run takes it. `background` is for a
// click beside the rows.
std::vector<MenuEntry> browseMenuOf(const AppLocalizations& texts, const BrowserState& state,
                                    const ActionAvailability& actions, bool background);

}  // namespace ui

Q_DECLARE_METATYPE(ui::DriveCardView)
Q_DECLARE_METATYPE(ui::CrumbView)
Q_DECLARE_METATYPE(ui::LockRowView)
Q_DECLARE_METATYPE(ui::BrowsePageView)
