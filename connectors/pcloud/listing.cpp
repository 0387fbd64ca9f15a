// Listing and looking up items.
#include <algorithm>
#include <ranges>

#include "common/closed_folder.h"
#include "common/path.h"
#include "common/rfc3339.h"
#include "connectors/pcloud/pcloud.h"

namespace PCLOUD {
namespace {

// The results that say "not there": a folder on the way, the folder, the file, either of the two,
// or that no item can have such a name or path.
constexpr long long kMissing[] = {2002, 2005, 2009, 2055, 2001, 2010};

AERROR MissingOrFailed(const _CURLRTN& answer) {
  const bool is_missing = std::ranges::count(kMissing, PCloud::RefusalIn(answer)) > 0;
  return is_missing ? AERROR::FILE_NOT_FOUND : AERROR::FAILED;
}

std::string TimeAt(const JsonObject& item, const char* member) {
  return item.HasObject(member) ? convert_last_modified_to_rfc3339(item[member])
                                : TimeToRFC3339(std::time(nullptr));
}

}  // namespace

void PCloud::FillData(const JsonObject& item, _FS_FILE_V2* record) {
  record->id = item.TextAt("path", record->id);
  record->name = item.TextAt("name", record->name);
  record->ctime = TimeAt(item, "created");
  record->atime = record->mtime = TimeAt(item, "modified");
  record->size = 0;
  if (!item.HasObject("isfolder")) return;
  const bool is_folder = item["isfolder"];
  record->attr = is_folder ? kAttrFolder : kAttrFile;
  if (!item.BoolAt(is_folder ? "cancreate" : "canmodify", true)) {
    record->attr |= is_folder ? kAttrTakesNoFiles : kAttrTakesNoChanges;
  }
  if (is_folder) return;
  record->size = item.GetObject("size");
  links_.Reported(*record);
}

AERROR PCloud::GetFileList(const char* id, IFileList* sink, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !sink) return AERROR::ACCESS_VIOLATION;
  const auto read = [&](const JsonObject& answer) {
    if (!answer["metadata"]["contents"].IsArray()) return AERROR::FAILED;
    const std::vector<JsonObject> items = answer.ItemsAt("metadata/contents");
    for (const JsonObject& item : std::views::reverse(items)) {
      _FS_FILE_V2 record;
      // The service tells no paths at times, and an item that is left out would pass for deleted.
      record.id = JoinPath(id, item.TextAt("name"));
      FillData(item, &record);
      sink->AddFile(&record);
    }
    return AERROR::SUCCESS;
  };
  return Ask("GetFileList", Api("GET", "/listfolder", {{"path", PathOf(id)}}), OnJson(read),
             {{http::kBadRequest, MissingOrFailed}});
}

AERROR PCloud::GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !out) return AERROR::INVALID_PARAMETER;
  const std::string path = id;
  if (path.empty()) {
    out->id.clear();
    out->attr = kAttrFolder;
    out->size = 0;
    return AERROR::SUCCESS;
  }
  const auto read = [&](const JsonObject& answer) {
    const JsonObject item = answer.GetObject("metadata");
    out->id = path;
    FillData(item, out);
  };
  const auto look_up = [&](const char* function, Arguments arguments) {
    return Ask("GetFileInfo", Api("GET", function, std::move(arguments)), OnJson(read),
               {{http::kBadRequest, MissingOrFailed}});
  };
  // Each of the two knows only one kind of item.
  if (!(out->attr & kAttrFolder)) {
    const AERROR result = look_up("/stat", {{"path", path}});
    if (result != AERROR::FILE_NOT_FOUND || out->attr & kAttrFile) return result;
  }
  return look_up("/listfolder", {{"path", path}, {"nofiles", "1"}});
}

}  // namespace PCLOUD
