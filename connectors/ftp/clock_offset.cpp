#include <algorithm>

#include "common/scope_exit.h"
#include "connectors/ftp/ftp.h"

namespace _FTP {

void FTP::CheckTimezoneGap() {
  const std::string name = "_ts_time.chk", id = "/" + name;
  _FS_FILE_V2 probe;
  const ScopeExit remove_probe([&] {
    // It has an id once the server may have it. When it won't go there is nothing more to try.
    if (!probe.id.empty()) Delete(&probe, nullptr);
  });
  if (!Store(id, {.path = ItemPath(id)}, nullptr, probe, UPLOAD_FLAG::kBrowser).ok()) return;
  probe.id = id;
  const Reply asked = Run({.path = ItemPath(id), .want_time = true});
  std::vector<ListedItem> items;
  if (!asked.time || !read_dir("/", items).ok()) return;
  const auto listed = std::ranges::find(items, name, &ListedItem::name);
  if (listed == items.end() || listed->precision == ListedItem::Precision::kNone ||
      listed->precision == ListedItem::Precision::kDay) {
    return;
  }
  tz_offset_ = OffsetInWholeMinutes(listed->time, *asked.time);
  SetFeature(kFeatureTrueTimes, true);
}

}  // namespace _FTP
