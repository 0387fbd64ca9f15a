// One line of a folder listing, as FTP servers answer LIST and as SFTP servers describe an entry.
#pragma once

#include <ctime>
#include <optional>
#include <string>
#include <string_view>

#include "common/records.h"

namespace _FTP {

struct ListedItem {
  enum class Kind { kFile, kFolder, kLink };
  enum class Precision {
    kNone,    // the line has no time
    kExact,   // the true instant
    kMinute,  // the server's wall clock, in a zone that it does not tell, read as UTC
    kDay,     // the same, but only the date; the time is the end of that day
  };

  std::string name;  // the server's bytes
  Kind kind = Kind::kFile;
  long long size = 0;
  time_t time = 0;
  Precision precision = Precision::kNone;
  std::optional<int> mode;  // the nine permission bits, where the line shows them
  bool leads_up = false;    // it is a link to the folder that it stands in, or to one above
  std::string mark;  // what the server calls only this item by, and each link to it; may be empty
  bool is_read = true;  // else the line was in no known format, and only `name` is known

  bool operator==(const ListedItem&) const = default;
};

// Understands the formats of UNIX (also as NetWare and Windows imitate it), EPLF, VMS and MS-DOS.
// `line` is without its line end. Gives nothing for other lines, such as "total 12".
// A date without a year is put into the year that makes it less than 350 days older than `now`.
std::optional<ListedItem> ParseListingLine(std::string_view line, time_t now);

// How far a server's listings are ahead of the true time, from one item's two times.
constexpr time_t OffsetInWholeMinutes(time_t listed, time_t utc) {
  return (listed / 60 - utc / 60) * 60;
}

// By a server whose listings are ahead by `offset`. A day alone doesn't lie after `now`.
time_t TrueTime(const ListedItem& item, time_t offset, time_t now);

// These servers know one time of an item; the record gets it three times.
void SetTimes(_FS_FILE_V2& record, time_t time);

}  // namespace _FTP
