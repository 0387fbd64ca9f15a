// The record that a node keeps of its item, and the rules by which names and times are compared.
#pragma once

#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>

#include "common/records.h"
#include "platform/export.h"

// `size` and the times are those that programs see; local changes go there first. StoredItem
// names every field.
struct _FS_FILE_EXT : _FS_FILE_V2 {
  long long server_size = 0;                             // Bounds every download.
  std::string server_ctime, server_atime, server_mtime;  // As the server wrote them.
  std::string listed_mtime;  // What the last listing said, which may be less exact.
};

// The item without the local changes: a connector's answer that leaves it alone changes nothing.
_FS_FILE_V2 AsLastReported(const _FS_FILE_EXT& data);

// What a folder files a child under: names that differ only in case are one name.
std::string NameKey(std::string_view name);

// The name by which a server whose ids are paths knows the item. It differs from `item.name` where
// that had to be normalized.
std::string ServerName(const _FS_FILE_V2& item);

// A time as Windows keeps it: in units of 100 ns since 1601.
struct _FILETIME {
  uint32_t low = 0;
  uint32_t high = 0;
};
time_t FileTimeToTimet(const _FILETIME* time);  // 0 for none.

// The fields that differ, like " size=10->12 mtime=a->b". With `server_times` the listed times are
// held against the server's own texts, by SameServerTime.
TS_VISIBLE std::string DescribeListingDiff(const _FS_FILE_EXT& known, const _FS_FILE_V2& listed,
                                           bool server_times);
