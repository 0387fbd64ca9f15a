#include "connectors/box/records.h"

#include <algorithm>

#include "common/closed_folder.h"
#include "common/rfc3339.h"

namespace BOX {
namespace {

constexpr size_t kDateAndTime = std::string_view("2024-03-10T09:30:00").size();

// The shared reader of times passes over whatever follows the seconds and is no zone.
bool EndsInZone(std::string_view text) {
  std::string rest(text.substr(std::min(kDateAndTime, text.size())));
  std::ranges::replace_if(
      rest, [](unsigned char byte) { return std::isdigit(byte); }, '0');
  if (rest.starts_with(".0")) rest.erase(0, rest.find_first_not_of('0', 1));
  if (rest.starts_with('-')) rest[0] = '+';
  return rest.empty() || rest == "Z" || rest == "z" || rest == "+00:00" || rest == "+0000";
}

// The root folder has no times.
std::string TimeOrNow(const JsonObject& time) {
  return time.IsValid() ? std::string(time) : GetSystemTimeRfc3339();
}

}  // namespace

bool FillData(const JsonObject& item, _FS_FILE_V2* out) {
  const std::string type = item.GetObject("type");
  if (type != "file" && type != "folder") return false;
  _FS_FILE_V2 record = *out;
  record.id = item.GetObject("id");
  record.name = item.GetObject("name");
  record.attr = type == "file" ? kAttrFile : kAttrFolder;
  if (!item.BoolAt("permissions/can_upload", true)) {
    record.attr |= type == "file" ? kAttrTakesNoChanges : kAttrTakesNoFiles;
  }
  record.size = type == "file" ? static_cast<long long>(item.GetObject("size")) : 0;
  record.ctime = TimeOrNow(item.GetObject("content_created_at"));
  record.atime = record.mtime = TimeOrNow(item.GetObject("content_modified_at"));
  if (const std::string parent = item.TextAt("parent/id"); !parent.empty())
    record.parents = {parent};
  *out = std::move(record);
  return true;
}

std::string BoxTimestamp(const std::string& text) {
  const std::optional<time_t> instant = ParseRFC3339(text);
  if (!instant || !EndsInZone(text)) return text;
  const std::string utc = TimeToRFC3339(*instant);
  // The year may have left the four digits.
  return utc.find('.') == kDateAndTime ? utc.substr(0, kDateAndTime) + "+00:00" : text;
}

}  // namespace BOX
