#include "ui/screens/drives/drive_rows.h"

#include <algorithm>

#include "ui/drives/drive_lookup.h"
#include "ui/drives/drive_menu.h"
#include "ui/drives/drive_prefs.h"
#include "ui/l10n/app_localizations.h"
#include "ui/shell/tone.h"
#include "ui/util/size_format.h"

namespace ui {
namespace {

using Group = std::vector<const Drive*>;

constexpr size_t kFewestForRecent = 9;

Group recentSection(const DriveList& drives, const QStringList& recent_keys) {
  Group recent;
  if (drives.size() < kFewestForRecent) return recent;
  for (const QString& key : recent_keys) {
    const auto drive = std::ranges::find_if(drives, [&](const Drive& one) {
      return one.state == DriveState::disconnected && driveRecentKey(one) == key;
    });
    if (drive != drives.end() && !std::ranges::count(recent, &*drive)) recent.push_back(&*drive);
  }
  return recent;
}

QString buttonLabel(DriveAction action, const AppLocalizations& texts) {
  switch (action) {
    case DriveAction::open:
      return texts.driveActionOpen();
    case DriveAction::disconnect:
      return texts.driveActionDisconnect();
    case DriveAction::browse:
      return texts.driveActionBrowse();
    case DriveAction::connect:
      return texts.driveActionConnect();
    case DriveAction::log:
      return texts.driveActionLog();
    case DriveAction::retry:
      return texts.driveActionRetry();
    case DriveAction::more:
      break;
  }
  return {};
}

MenuEntry entryOf(DriveMenuAction action, const AppLocalizations& texts) {
  using enum DriveMenuAction;
  switch (action) {
    case open:
      return {.label = texts.driveMenuOpen(), .icon = "open_in_new"};
    case publish:
      return {.label = texts.driveMenuPublish(), .icon = "campaign"};
    case republish:
      return {.label = texts.driveMenuRepublish(), .icon = "campaign"};
    case unpublish:
      return {.label = texts.driveMenuUnpublish(), .icon = "campaign", .danger = true};
    case edit:
      return {.label = texts.driveMenuEdit(), .icon = "tune"};
    case duplicate:
      return {.label = texts.driveMenuDuplicate(), .icon = "copy_all"};
    case remove:
      return {.label = texts.driveMenuDelete(), .icon = "delete_outline", .danger = true};
    case log:
      break;
  }
  return {.label = texts.driveMenuLog(), .icon = "article"};
}

void addActions(DriveRowView& row, const Drive& drive, const DriveFacts& facts,
                const AppLocalizations& texts) {
  for (const DriveAction action : driveActionsFor(drive.state, row.failed, drive.isLocal)) {
    if (action == DriveAction::more) continue;  // Every row has it.
    const bool mounts = action == DriveAction::connect || action == DriveAction::retry;
    row.buttons.push_back({row.key + ".action." + nameOf(action), buttonLabel(action, texts),
                           mounts ? "filled" : "outlined", static_cast<int>(action)});
  }
  bool after_separator = false;
  for (const auto& action : driveMenuActions(drive, facts.role)) {
    if (action) {
      MenuEntry& entry = row.menu.emplace_back(entryOf(*action, texts));
      entry.key = row.key + ".menu." + nameOf(*action);
      entry.value = static_cast<int>(*action);
      entry.startsGroup = after_separator;
    }
    after_separator = !action;
  }
}

void addFailure(DriveRowView& row, const Drive& drive, const DriveFacts& facts,
                const AppLocalizations& texts) {
  const MountFailure& failure = *facts.failure;
  const bool unmounted = drive.state == DriveState::disconnected;
  row.failed = true;
  row.subtitle = mountFailureText(texts, failure, drive.type, facts.localDiskUnsupported);
  if (failure.ofUnmount && !unmounted) row.subtitle.prepend(texts.unmountFailed() + ' ');
  row.offersSettings =
      failure.error == MountError::fskitExtensionDisabled && !failure.extensionNotRegistered;
  row.offersOtherName = unmounted && !failure.otherNameExhausted &&
                        failure.reason == FskitMountFailureReason::staleMountRecord;
  if (row.offersSettings || failure.reason) row.failureTooltip = row.subtitle;
  if (!row.offersSettings && failure.reason && !failure.message.isEmpty()) {
    row.failureTooltip += "\n\n" + failure.message;
  }
  if (unmounted) {
    row.status = texts.driveStateFailed();
    row.statusTone = tone::kDanger;
  }
}

// Beside the failure of something else: the drive's files wait for the user.
void addRefusedSignIn(DriveRowView& row, const AppLocalizations& texts) {
  const QString text = texts.mountErrorSignInRejected();
  row.subtitle = row.failed ? row.subtitle + '\n' + text : text;
  row.failed = true;
}

QString slowHint(KillServicesResult restart, const AppLocalizations& texts) {
  if (restart == KillServicesResult::ok) return texts.unmountSlowHint();
  return restart == KillServicesResult::failed ? texts.settingsRestartFailed()
                                               : texts.settingsRestartNeedsAdmin();
}

}  // namespace

std::vector<DriveRowItem> buildDriveRows(const DriveList& drives, const QString& query,
                                         const QStringList& recentKeys) {
  using enum DriveState;
  const QString search = query.trimmed().toLower();
  const Group recent = search.isEmpty() ? recentSection(drives, recentKeys) : Group();
  std::vector<DriveRowItem> items;
  const auto add = [&](const Group& group, std::optional<DriveState> state) {
    if (!group.empty()) items.push_back({nullptr, state, static_cast<int>(group.size())});
    for (const Drive* drive : group) items.push_back({drive});
  };
  for (const DriveState state : {connected, connecting, disconnecting, disconnected}) {
    if (state == disconnected) add(recent, std::nullopt);
    Group group;
    for (const Drive& drive : drives) {
      if (drive.state == state && !std::ranges::count(recent, &drive) &&
          (drive.name.toLower().contains(search) ||
           providerLabel(drive.type).toLower().contains(search))) {
        group.push_back(&drive);
      }
    }
    std::ranges::stable_sort(group, std::less(), [](const Drive* drive) {
      return std::pair(drive->name.toLower(), drive->name);
    });
    add(group, state);
  }
  return items;
}

QuotaView quotaOf(const DriveUsage& usage, const AppLocalizations& texts) {
  const double total = static_cast<double>(usage.totalBytes);
  const double used = std::clamp(total - static_cast<double>(usage.freeBytes), 0.0, total);
  const double fraction = total > 0 ? used / total : 0;
  const auto [scale, unit] = sizeScaleOf(total);
  // A used figure that rounds to nothing says less than the free one.
  const QString text =
      formatSizeNumber(used / scale) != "0"
          ? formatSizePair(used, total)
          : texts.driveQuotaFree(formatSizeNumber((total - used) / scale) + ' ' + unit);
  return {text, fraction, fraction >= 0.9 ? tone::kWarning : tone::kBrand};
}

DriveRowView driveHeaderOf(const DriveRowItem& header, const AppLocalizations& texts) {
  constexpr const char* kStates[] = {"disconnected", "connecting", "connected", "disconnecting"};
  const auto state = header.state;
  return {.key = QString("drives.group.") + (state ? kStates[static_cast<int>(*state)] : "recent"),
          .header = texts.driveGroupCount(
              state ? driveStateLabel(texts, *state) : texts.driveGroupRecent(), header.count)};
}

DriveRowView driveRowOf(const Drive& drive, const DriveFacts& facts,
                        const AppLocalizations& texts) {
  constexpr const char* kTones[] = {tone::kMuted, tone::kWarning, tone::kSuccess, tone::kWarning};
  DriveRowView row{.key = driveRowKey(drive.id),
                   .driveId = drive.id,
                   .avatar = avatarOf(drive),
                   .name = drive.name,
                   .needsPassword = drive.needsPassword,
                   .subtitle = providerLabel(drive.type),
                   .status = driveStateLabel(texts, drive.state),
                   .statusTone = kTones[static_cast<int>(drive.state)],
                   .pulsing = drive.state == DriveState::connecting,
                   .busy = facts.busy};
  if (driveNeedsTeamActionOf(drive, facts.role)) {
    row.actionNeeded = !facts.role.maintainer ? texts.driveBadgeSetupNeeded()
                       : drive.isPublished    ? texts.driveBadgeRepublishNeeded()
                                              : texts.driveMenuPublish();
  }
  if (drive.accountLabel) row.subtitle += " · " + *drive.accountLabel;
  if (row.pulsing && facts.settling) row.subtitle = texts.driveInstallSettling();
  if (facts.failure) addFailure(row, drive, facts, texts);
  if (facts.signInRefused) addRefusedSignIn(row, texts);
  if (facts.slowUnmount) {
    row.slowHint = slowHint(*facts.slowUnmount, texts);
    row.slowHintTone = facts.slowUnmount == KillServicesResult::ok ? tone::kWarning : tone::kDanger;
  }
  if (drive.state == DriveState::connected && drive.usage) row.quota = quotaOf(*drive.usage, texts);
  addActions(row, drive, facts, texts);
  return row;
}

}  // namespace ui
