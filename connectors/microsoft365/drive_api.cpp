#include "connectors/microsoft365/drive_api.h"

#include "common/folder_content.h"
#include "common/log.h"
#include "common/rfc3339.h"
#include "common/text.h"

namespace microsoft365 {

AERROR DriveApi::GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) {
  const ExplainRefusals explain(msg);
  if (!out) return AERROR::INVALID_PARAMETER;
  const std::optional<std::string> url = GetUrl(id);
  if (!url) return AERROR::FAILED;
  const auto read = [&](const JsonObject& item) {
    FillData(id, item, out);
    // By it the host tells whether a move without an answer has taken place.
    if (const std::string parent = ShownParentOf(id, item); !parent.empty())
      out->parents = {parent};
  };
  return Query("GetFileInfo", [&](CURLImpl& curl) { return Get(curl, *url); }, OnJson(read),
               {{http::kNotFound, AERROR::FILE_NOT_FOUND}});
}

AERROR DriveApi::Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !record) return AERROR::INVALID_PARAMETER;
  TS_LOG(DEBUG, kLogProtocol, "%s id [%s], target [%s], filename [%s]", __func__, id,
         OrEmpty(folder), record->name.c_str());
  const std::optional<std::string> url = GetUrl(id);
  if (!url) return AERROR::FAILED;
  const auto ask = [&](CURLImpl& curl) {
    return SendJson(curl, "PATCH", *url, JsonOf({{"name", record->name}}));
  };
  const AERROR result =
      Query("Rename", ask, Fills(id, record), {{http::kNotFound, AERROR::FILE_NOT_FOUND}});
  return Remember(result, folder, *record);
}

AERROR DriveApi::Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!record) return AERROR::INVALID_PARAMETER;
  TS_LOG(DEBUG, kLogProtocol, "%s id [%s], target [%s], filename [%s]", __func__, OrEmpty(id),
         OrEmpty(folder), record->name.c_str());
  if (!id) {
    TS_LOG(ERROR, kLogProtocol, "%s id is null. Cannot complete move operation.", __func__);
    return AERROR::FAILED;
  }
  if (const AERROR refusal = CheckTakesItems(folder); refusal != AERROR::SUCCESS) {
    TS_LOG(ERROR, kLogProtocol, "%s target [%s] is a virtual folder - denied", __func__,
           OrEmpty(folder));
    return refusal;
  }
  const std::optional<std::string> url = GetUrl(id);
  if (!url) return AERROR::FAILED;
  const Place from = PlaceOf(id), to = PlaceOf(folder);
  if (from.drive.empty() || to.drive.empty() || to.item.empty()) return AERROR::FAILED;
  // No service moves from drive to drive: the item would only get the name. Personal accounts spell
  // one drive's id in different ways.
  if (!EqualsIgnoreCase(from.drive, to.drive)) return AERROR::NOT_SUPPORTED;
  const auto ask = [&](CURLImpl& curl) {
    const JsonObject parent = JsonOf({{"driveId", to.drive}, {"id", to.item}});
    return SendJson(curl, "PATCH", *url,
                    JsonOf({{"name", record->name}, {"parentReference", parent}}));
  };
  const auto read = [&](const JsonObject& item) {
    // So it does in other cases, too, and calls that a success.
    if (!EqualsIgnoreCase(item.TextAt("parentReference/id"), to.item)) {
      TS_LOG(ERROR, kLogProtocol, "Move: [%s] is not in [%s]", id, OrEmpty(folder));
      return AERROR::FAILED;
    }
    FillData(folder, item, record);
    return AERROR::SUCCESS;
  };
  return Remember(Query("Move", ask, OnJson(read)), folder, *record);
}

AERROR DriveApi::CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!record) return AERROR::INVALID_PARAMETER;
  if (const AERROR refusal = CheckParent(__func__, parent, *record); refusal != AERROR::SUCCESS) {
    return refusal;
  }
  const auto ask = [&](CURLImpl& curl) {
    return SendJson(curl, "POST", GetUrl(parent).value() + "/children",
                    JsonOf({{"name", record->name},
                            {"folder", JsonObject::GetEmptyObject()},
                            {SessionFor(record->name).conflict_option, "fail"}}));
  };
  return Remember(Query("CreateDirectory", ask, Fills(parent, record)), parent, *record);
}

AERROR DriveApi::Delete(_FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!record) return AERROR::INVALID_PARAMETER;
  const std::optional<std::string> url = GetUrl(record->id.c_str());
  if (!url) return AERROR::FAILED;
  const auto ask = [&](CURLImpl& curl) { return Perform(curl, "DELETE", *url); };
  const AERROR result = Query("Delete", ask, {}, {{http::kNotFound, AERROR::FILE_NOT_FOUND}});
  if (result == AERROR::SUCCESS && shown()) shown()->Forget(record->id);
  return result;
}

// The service would delete all that is in it, also what no listing could show.
AERROR DriveApi::DeleteDirectory(_FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!record) return AERROR::INVALID_PARAMETER;
  const std::optional<std::string> url = GetUrl(record->id.c_str());
  if (!url) return AERROR::FAILED;
  if (!GoesWithContent(*record)) {
    const auto read = [](const JsonObject& page) {
      return page.ItemsAt("value").empty() ? AERROR::SUCCESS : AERROR::DIR_NOT_EMPTY;
    };
    const AERROR result = GetJson(__func__, *url + "/children?$top=1", read);
    // Of a folder that is gone there may still be a link, which a colleague's leaves behind.
    if (result != AERROR::SUCCESS && result != AERROR::FILE_NOT_FOUND) return result;
  }
  return Delete(record, msg);
}

std::optional<_FS_FILE_V2> DriveApi::RecordOf(const char* context, const JsonObject& item) const {
  try {
    _FS_FILE_V2 record;
    FillData(context, item, &record);
    return record;
  } catch (AERROR) {
    TS_LOG(WARNING, kLogProtocol, "Item [%s] is unreadable", item.TextAt("id").c_str());
    return std::nullopt;
  }
}

std::string DriveApi::FetchId(const char* name, const std::string& url) {
  std::string id;
  const AERROR result = GetJson(name, url, [&](const JsonObject& item) { id = item.TextAt("id"); });
  return result == AERROR::SUCCESS ? id : std::string();
}

RequestBuilder DriveApi::ContentRequest(const std::string& url, RangedRead& read) const {
  return [this, url, &read](CURLImpl& curl) {
    curl.SetURL(url + "/content");
    curl.KeepOutOfLog();  // it is redirected to a link that needs no sign-in
    Sign(curl);
    return Download(curl, read);
  };
}

AERROR DriveApi::CheckParent(const char* operation, const char* parent,
                             const _FS_FILE_V2& record) const {
  const AERROR result = CheckTakesItems(parent);
  if (result != AERROR::SUCCESS) {
    TS_LOG(ERROR, kLogProtocol, "%s parent [%s] is a virtual folder - denied : %s", operation,
           OrEmpty(parent), record.name.c_str());
  }
  return result;
}

StatusHandlers DriveApi::Fills(const char* context, _FS_FILE_V2* record) const {
  return OnJson([=, this](const JsonObject& item) { FillData(context, item, record); });
}

// Passes `result` on. What the drive has put somewhere itself needs no listing when it echoes back.
AERROR DriveApi::Remember(AERROR result, const char* folder, const _FS_FILE_V2& record) {
  if (result == AERROR::SUCCESS && folder && shown()) shown()->Placed(folder, record);
  return result;
}

_FS_FILE_V2 MadeUpFolder(std::string id, std::string name, const std::string& time) {
  _FS_FILE_V2 record;
  record.id = std::move(id);
  record.name = std::move(name);
  record.attr = kAttrFolder;
  record.ctime = record.atime = record.mtime = time;
  return record;
}

std::string TimeNow() { return TimeToRFC3339(std::time(nullptr)); }

}  // namespace microsoft365
