// Listing, looking up and changing items.
#include <ranges>

#include "common/folder_content.h"
#include "common/text.h"
#include "connectors/box/box.h"
#include "connectors/box/records.h"

namespace BOX {
namespace {

constexpr int kEntriesPerPage = 1000;
// Box moves and deletes a large folder before it answers, and goes on when nobody waits any more.
constexpr long kLongestFolderChangeSeconds = 610;

StatusHandlers Fills(_FS_FILE_V2* record) {
  return OnJson([record](const JsonObject& item) {
    return FillData(item, record) ? AERROR::SUCCESS : AERROR::FAILED;
  });
}

JsonObject Place(const char* folder, const std::string& name) {
  return JsonOf({{"name", name}, {"parent", JsonOf({{"id", folder}})}});
}

bool IsFolder(const _FS_FILE_V2& record) { return record.attr & kAttrFolder; }

}  // namespace

AERROR Box::GetFileList(const char* id, IFileList* sink, char** msg) {
  const ExplainRefusals explain(msg);
  const std::string folder = id ? id : kInfo.root_id;
  ShownItems::Listing listing(tracker_.shown(), folder, sink);
  std::string marker;
  const auto ask = [&](CURLImpl& curl) {
    if (!marker.empty()) curl.AddQuery("marker", marker);
    curl.AddQuery("usemarker", "true");
    curl.AddQuery("limit", kEntriesPerPage);
    curl.AddQuery("fields", kRecordFields);
    return Get(curl, ItemUrl(/*folder=*/true, folder) + "/items");
  };
  return Query<BusyBackoff>("GetFileList", ask, OnJson([&](const JsonObject& page) {
                              if (!page["entries"].IsArray()) return AERROR::FAILED;
                              const std::vector<JsonObject> entries = page.ItemsAt("entries");
                              for (const JsonObject& entry : std::views::reverse(entries)) {
                                if (_FS_FILE_V2 record; FillData(entry, &record))
                                  listing.AddFile(&record);
                              }
                              marker = page.TextAt("next_marker");
                              return marker.empty() ? AERROR::SUCCESS : AERROR::RETRY;
                            }),
                            {{http::kNotFound, AERROR::FILE_NOT_FOUND}});
}

AERROR Box::GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) {
  const ExplainRefusals explain(msg);
  if (!out) return AERROR::INVALID_PARAMETER;
  const std::string item = id ? id : kInfo.root_id;
  const auto ask = [&](CURLImpl& curl) {
    // By the parent the host tells whether a move without an answer has taken place.
    curl.AddQuery("fields", std::string(kRecordFields) + ",parent");
    return Get(curl, ItemUrl(IsFolder(*out) || item == kInfo.root_id, item));
  };
  return Query<BusyBackoff>("GetFileInfo", ask, Fills(out),
                            {{http::kNotFound, AERROR::FILE_NOT_FOUND}});
}

AERROR Box::Update(const char* name, const std::string& url, const JsonObject& change,
                   _FS_FILE_V2* record, _CURLRTN* answer) {
  const bool moves_folder = change.Find("parent") && record->attr & kAttrFolder;
  const auto ask = [&](CURLImpl& curl) {
    if (moves_folder) curl.SetLowSpeedTimeout(kLongestFolderChangeSeconds);
    return Perform(curl, "PUT", url, change);
  };
  return Query<BusyBackoff>(name, ask, Fills(record), {}, {}, answer);
}

AERROR Box::Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !record) return AERROR::INVALID_PARAMETER;
  const AERROR result =
      Update("Rename", ItemUrl(IsFolder(*record), id), JsonOf({{"name", record->name}}), record);
  if (result == AERROR::SUCCESS && folder) tracker_.shown().Placed(folder, *record);
  return result;
}

AERROR Box::Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  return MoveItem("Move", /*is_folder=*/false, id, folder, record);
}

AERROR Box::MoveDir(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  return MoveItem("MoveDir", /*is_folder=*/true, id, folder, record);
}

AERROR Box::MoveItem(const char* name, bool is_folder, const char* id, const char* folder,
                     _FS_FILE_V2* record) {
  if (!id || !folder || !record) return AERROR::INVALID_PARAMETER;
  const std::string url = ItemUrl(is_folder, id), new_name = record->name;
  _CURLRTN answer;
  AERROR result = Update(name, url, Place(folder, new_name), record, &answer);
  // With some folders Box does one thing at a time.
  if (ErrorTextAt(answer, "code") == "operation_limit_exceeded") {
    result = Update(name, url, JsonOf({{"parent", JsonOf({{"id", folder}})}}), record);
    if (result == AERROR::SUCCESS && record->name != new_name)
      result = Update(name, url, JsonOf({{"name", new_name}}), record);
  }
  if (result == AERROR::SUCCESS) tracker_.shown().Placed(folder, *record);
  return result;
}

AERROR Box::CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!parent || !record) return AERROR::ACCESS_VIOLATION;
  const StatusHandlers handlers = OrCannotMake(Fills(record));
  const auto ask = [&](CURLImpl& curl) {
    return Perform(curl, "POST", api_ + "/folders", Place(parent, record->name));
  };
  const AERROR result = Query<BusyBackoff>("CreateDirectory", ask, handlers);
  if (result == AERROR::SUCCESS) tracker_.shown().Placed(parent, *record);
  return result;
}

AERROR Box::Delete(_FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  return DeleteItem("Delete", /*is_folder=*/false, record);
}

AERROR Box::DeleteDirectory(_FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  return DeleteItem("DeleteDirectory", /*is_folder=*/true, record);
}

AERROR Box::DeleteItem(const char* name, bool is_folder, const _FS_FILE_V2* record) {
  if (!record) return AERROR::INVALID_PARAMETER;
  const auto ask = [&](CURLImpl& curl) {
    curl.LeaveRepeatingToCaller();
    if (is_folder && GoesWithContent(*record)) {
      curl.AddQuery("recursive", "true");
      curl.SetLowSpeedTimeout(kLongestFolderChangeSeconds);
    }
    return Perform(curl, "DELETE", ItemUrl(is_folder, record->id));
  };
  const auto refused = [](const _CURLRTN& answer) {
    const bool is_full = ErrorTextAt(answer, "code") == "folder_not_empty";
    return is_full ? AERROR::DIR_NOT_EMPTY : AERROR::FAILED;
  };
  const AERROR result = Query<BusyBackoff>(name, ask, {}, {{http::kBadRequest, refused}});
  if (result == AERROR::SUCCESS) tracker_.shown().Forget(record->id);
  return result;
}

AERROR Box::SetFileTime(const char* id, const char* ctime, const char* /*atime*/, const char* mtime,
                        _FS_FILE_V2* out, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !out) return AERROR::INVALID_PARAMETER;
  const std::string modified = BoxTimestamp(OrEmpty(mtime));
  const std::string created = *OrEmpty(ctime) ? BoxTimestamp(ctime) : modified;
  JsonObject times = JsonObject::GetEmptyObject();
  if (!modified.empty()) times.Insert("content_modified_at", modified);
  if (!created.empty()) times.Insert("content_created_at", created);
  return Update("SetFileTime", ItemUrl(IsFolder(*out), id), times, out);
}

}  // namespace BOX
