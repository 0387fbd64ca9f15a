// Listing and looking up items.
#include <ranges>

#include "common/rfc3339.h"
#include "connectors/yandex/yandex.h"

namespace YANDEX {
namespace {

constexpr long long kItemsPerPage = 100;

// Throws for an item that lacks something.
void FillData(const JsonObject& item, _FS_FILE_V2* record) {
  const std::string type = item.GetObject("type");
  const bool is_folder = type == "dir";
  record->id = item.GetObject("path");
  record->name = item.GetObject("name");
  record->attr = is_folder ? kAttrFolder : kAttrFile;
  record->size = is_folder ? 0 : static_cast<long long>(item.GetObject("size"));
  record->ctime = record->atime = record->mtime =
      item.TextAt("modified", TimeToRFC3339(std::time(nullptr)));
}

}  // namespace

AERROR Yandex::GetFileList(const char* id, IFileList* sink, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !sink) return AERROR::ACCESS_VIOLATION;
  long long offset = 0;
  const RequestBuilder folder = Resources("GET", "", {{"path", PathOf(id)}});
  const auto ask = [&](CURLImpl& curl) {
    curl.AddQuery("limit", kItemsPerPage);
    curl.AddQuery("offset", offset);
    return folder(curl);
  };
  const auto read = [&](const JsonObject& page) {
    if (!page["_embedded"]["items"].IsArray()) return AERROR::FAILED;
    const std::vector<JsonObject> items = page.ItemsAt("_embedded/items");
    for (const JsonObject& item : std::views::reverse(items)) {
      _FS_FILE_V2 record;
      FillData(item, &record);
      if (!record.id.empty()) sink->AddFile(&record);
    }
    const long long total = page.GetObject("_embedded/total");
    offset += kItemsPerPage;
    return total > offset ? AERROR::RETRY : AERROR::SUCCESS;
  };
  return Ask("GetFileList", ask, OnJson(read), {{http::kNotFound, AERROR::FILE_NOT_FOUND}});
}

AERROR Yandex::GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !out) return AERROR::INVALID_PARAMETER;
  const auto refused = [](const _CURLRTN& answer) {
    // No item can have such a path.
    const bool is_missing = ErrorTextAt(answer, "error") == "FieldValidationError";
    return is_missing ? AERROR::FILE_NOT_FOUND : AERROR::FAILED;
  };
  return Ask("GetFileInfo", Resources("GET", "", {{"path", PathOf(id)}}),
             OnJson([&](const JsonObject& item) { FillData(item, out); }),
             {{http::kNotFound, AERROR::FILE_NOT_FOUND}, {http::kBadRequest, refused}});
}

}  // namespace YANDEX
