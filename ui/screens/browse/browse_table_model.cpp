#include "ui/screens/browse/browse_table_model.h"

#include "ui/browse/browse_errors.h"
#include "ui/browse/browser.h"
#include "ui/l10n/localization_scope.h"
#include "ui/shell/tone.h"
#include "ui/util/size_format.h"

namespace ui {
namespace {

constexpr const char *kFolder = tone::kWarning, *kMedia = tone::kBrand, *kAlert = tone::kDanger,
                     *kGrowth = tone::kSuccess, *kNeutral = "";
// Icon and tone, in the order of FileTypeCategory.
constexpr std::pair<const char*, const char*> kBadges[] = {{"folder", kFolder},
                                                           {"folder_shared", kFolder},
                                                           {"folder_zip", kFolder},
                                                           {"image", kMedia},
                                                           {"play_circle", kAlert},
                                                           {"music_note", kGrowth},
                                                           {"picture_as_pdf", kAlert},
                                                           {"description", kMedia},
                                                           {"table_chart", kGrowth},
                                                           {"slideshow", kFolder},
                                                           {"folder_zip", kNeutral},
                                                           {"code", kNeutral},
                                                           {"insert_drive_file", kNeutral}};

QString lockTooltip(const AppLocalizations& texts, const BrowseRowLock& lock) {
  if (lock.badge == BrowseLockBadge::folder) return texts.browseLockBadgeFolder();
  if (lock.badge == BrowseLockBadge::mine) return texts.browseLockBadgeMine();
  return browseLockedByText(texts, lock.user, lock.device);
}

}  // namespace

void BrowseTableModel::update() {
  const BrowserState& state = browser_.controller.value();
  if (!listed_.isSharedWith(state.entries) || filter_ != state.filter) {
    listed_ = state.entries;
    filter_ = state.filter;
    visible_ = browseVisibleEntries(state);
  }
  const int kept = qMin(count_, visible_.size());
  if (kept < count_) {
    beginRemoveRows({}, kept, count_ - 1);
    count_ = kept;
    endRemoveRows();
  } else if (kept < visible_.size()) {
    beginInsertRows({}, kept, visible_.size() - 1);
    count_ = visible_.size();
    endInsertRows();
  }
  if (kept > 0) emit dataChanged(index(0), index(kept - 1));
}

QVariant BrowseTableModel::data(const QModelIndex& index, int) const {
  const FileEntryRef entry = at(index.row());
  if (!entry) return QVariant::fromValue(BrowseRowView());
  const AppLocalizations& texts = l10n_.texts();
  const BrowserState& state = browser_.controller.value();
  const QDateTime time = entry->modifiedAt.toLocalTime();
  const auto [icon, icon_tone] = kBadges[static_cast<int>(entry->typeCategory)];
  BrowseRowView row{.path = entry->path,
                    .name = entry->name,
                    .isDir = entry->isDir,
                    .selected = state.selectedPaths.contains(entry->path),
                    .size = entry->isDir ? "—" : formatSize(entry->sizeBytes),
                    .modified = texts.browseModifiedAt(time, time),
                    .icon = icon,
                    .tone = icon_tone};
  const DriveLockState& locks = browser_.locks.state();
  if (const auto lock = locks.rowLockFor(*entry); lock && locks.driveGuid == state.driveGuid) {
    constexpr const char* kTones[] = {tone::kBrand, tone::kDanger, tone::kMuted};
    row.lockIcon = lock->badge == BrowseLockBadge::folder ? "lock_outline" : "lock";
    row.lockTone = kTones[static_cast<int>(lock->badge)];
    row.lockTooltip = lockTooltip(texts, *lock);
  }
  return QVariant::fromValue(row);
}

}  // namespace ui
