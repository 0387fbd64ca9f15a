#include <algorithm>

#include "common/rfc3339.h"
#include "common/scope_exit.h"
#include "connectors/ftp/ftp.h"

namespace _FTP {

void FTP::CheckTimezoneGap() {
  _FS_FILE_V2 probe;
  probe.name = "_ts_time.chk";
  const ScopeExit remove_probe([&] {
    // It has an id once it is stored. When it won't go there is nothing more to try.
    if (!probe.id.empty()) Delete(&probe, nullptr);
  });
  if (Upload("", nullptr, nullptr, &probe, UPLOAD_FLAG::kFileSystem, nullptr) != AERROR::SUCCESS) {
    return;
  }
  const std::optional<time_t> utc = ParseRFC3339(probe.mtime);
  std::vector<ListedItem> items;
  if (!utc || !read_dir("/", items).ok()) return;
  const auto listed = std::ranges::find(items, probe.name, &ListedItem::name);
  if (listed == items.end() || listed->precision == ListedItem::Precision::kNone ||
      listed->precision == ListedItem::Precision::kDay) {
    return;
  }
  tz_offset_ = OffsetInWholeMinutes(listed->time, *utc);
  SetFeature(kFeatureTrueTimes, true);
}

}  // namespace _FTP
