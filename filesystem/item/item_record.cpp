#include "filesystem/item/item_record.h"

#include "common/path.h"
#include "common/text.h"
#include "filesystem/base/file_version.h"
#include "platform/unicode.h"

_FS_FILE_V2 AsLastReported(const _FS_FILE_EXT& data) {
  _FS_FILE_V2 item = data;
  item.size = data.server_size;
  item.ctime = data.server_ctime;
  item.atime = data.server_atime;
  item.mtime = data.server_mtime;
  return item;
}

std::string NameKey(std::string_view name) { return platform::ToLower(name); }

std::string ServerName(const _FS_FILE_V2& item) {
  std::string leaf = get_file_name(remove_tail_slashes(item.id));
  return leaf != item.name && unicodeNFC(leaf) == item.name ? leaf : item.name;
}

time_t FileTimeToTimet(const _FILETIME* time) {
  constexpr time_t kUnitsPerSecond = 10'000'000;
  constexpr time_t kSecondsBefore1970 = 11'644'473'600;
  const uint64_t units = time ? uint64_t{time->high} << 32 | time->low : 0;
  return units == 0 ? 0 : static_cast<time_t>(units / kUnitsPerSecond) - kSecondsBefore1970;
}

std::string DescribeListingDiff(const _FS_FILE_EXT& known, const _FS_FILE_V2& listed,
                                bool server_times) {
  std::string diff;
  if (known.size != listed.size) diff = string_format(" size=%lld->%lld", known.size, listed.size);
  const auto compare = [&](const char* field, const std::string& local, const std::string& server,
                           const std::string& now) {
    if (server_times ? SameServerTime(server, now) : local == now) return;
    diff +=
        string_format(" %s=%s->%s", field, (server_times ? server : local).c_str(), now.c_str());
  };
  compare("ctime", known.ctime, known.server_ctime, listed.ctime);
  if (!listed.atime.empty()) compare("atime", known.atime, known.server_atime, listed.atime);
  if (!listed.mtime.empty()) compare("mtime", known.mtime, known.server_mtime, listed.mtime);
  return diff;
}
