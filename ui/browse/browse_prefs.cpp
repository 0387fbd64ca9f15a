#include "ui/browse/browse_prefs.h"

#include "common/json_of.h"
#include "common/path.h"
#include "common/text.h"
#include "ui/log/ts_log.h"
#include "ui/prefs/ui_prefs.h"
#include "ui/state/clock.h"
#include "ui/util/json_fields.h"

namespace ui {
namespace {

constexpr char kRecentKey[] = "ui.browseRecent";
constexpr char kDownloadDirKey[] = "ui.browse_download_dir";
constexpr char kResumeKey[] = "ui.browse_resume_last_path";
constexpr size_t kMostRecent = 4;

std::vector<BrowseRecentEntry> readRecent() {
  std::vector<BrowseRecentEntry> entries;
  const QString text = readUiPref(kRecentKey).value_or("");
  if (text.isEmpty()) return entries;
  const auto stored = JsonObject::Parse(text.toStdString());
  if (!stored) {
    TsLog::w("browse", "최근 탐색 이력을 읽지 못했다", "not JSON");
    return entries;
  }
  for (const JsonObject& item : stored->ItemsAt("")) {
    if (!item.IsObject() || entries.size() == kMostRecent) continue;
    if (textOrEmpty(item, "guid").isEmpty()) continue;
    entries.push_back({textOrEmpty(item, "guid"), textOrEmpty(item, "lastPath"),
                       item["ts"].IsNumber() ? item.NumberAt("ts") : 0});
  }
  return entries;
}

QString readDownloadDir() {
  const QString chosen = readUiPref(kDownloadDirKey).value_or("");
  return chosen.isEmpty() ? defaultBrowseDownloadDir() : chosen;
}

}  // namespace

BrowseRecentDrives::BrowseRecentDrives(const Clock& clock)
    : StateHolder(readRecent()), clock_(clock) {}

void BrowseRecentDrives::record(const QString& guid, const QString& lastPath) {
  if (guid.isEmpty()) return;
  const auto now = std::chrono::duration_cast<Duration>(clock_.now().time_since_epoch());
  std::vector<BrowseRecentEntry> entries = {{guid, lastPath, now.count()}};
  for (const BrowseRecentEntry& entry : state()) {
    if (entry.guid != guid && entries.size() < kMostRecent) entries.push_back(entry);
  }
  store(std::move(entries));
}

QString BrowseRecentDrives::lastPathOf(const QString& guid) const {
  const auto entry = std::ranges::find(state(), guid, &BrowseRecentEntry::guid);
  return entry == state().end() ? QString() : entry->lastPath;
}

void BrowseRecentDrives::clearLastPath(const QString& guid) {
  std::vector<BrowseRecentEntry> entries = state();
  for (BrowseRecentEntry& entry : entries) {
    if (entry.guid == guid) entry.lastPath.clear();
  }
  store(std::move(entries));
}

void BrowseRecentDrives::forget(const QString& guid) {
  std::vector<BrowseRecentEntry> entries = state();
  std::erase_if(entries, [&](const BrowseRecentEntry& entry) { return entry.guid == guid; });
  store(std::move(entries));
}

void BrowseRecentDrives::store(std::vector<BrowseRecentEntry> entries) {
  if (entries == state()) return;
  JsonObject json;
  for (const BrowseRecentEntry& entry : entries) {
    json.InsertArrayItem(JsonOf({{"guid", entry.guid.toStdString()},
                                 {"lastPath", entry.lastPath.toStdString()},
                                 {"ts", entry.ts}}));
  }
  writeUiPref(kRecentKey, entries.empty() ? std::nullopt
                                          : std::optional(QString::fromStdString(json.ToText())));
  setState(std::move(entries));
}

QString defaultBrowseDownloadDir() {
  const std::string home = OrEmpty(getenv("HOME"));
  return home.empty() ? QString() : QString::fromStdString(JoinPath(home, "Downloads"));
}

BrowseDownloadDirController::BrowseDownloadDirController() : StateHolder(readDownloadDir()) {}

void BrowseDownloadDirController::set(const QString& path) {
  if (path.isEmpty()) return;
  writeUiPref(kDownloadDirKey, path);
  setState(path);
}

void BrowseDownloadDirController::reset() {
  writeUiPref(kDownloadDirKey, std::nullopt);
  setState(defaultBrowseDownloadDir());
}

BrowseResumeLastPathController::BrowseResumeLastPathController()
    : StateHolder(readUiPref(kResumeKey) != "off") {}

void BrowseResumeLastPathController::set(bool resume) {
  writeUiPref(kResumeKey, resume ? std::nullopt : std::optional<QString>("off"));
  setState(resume);
}

}  // namespace ui
