// Creating, renaming, moving and deleting items.
#include "common/folder_content.h"
#include "common/text.h"
#include "connectors/common/root_record.h"
#include "connectors/gdrive/gdrive.h"

namespace GOOGLE {
namespace {

constexpr int kIdsPerRequest = 100;

bool IsUntouchable(std::string_view id, const _FS_FILE_V2& record) {
  return IsVirtualId(id) || record.attr & kAttrVirtual;
}

bool LiesAt(const JsonObject& item, const NewIds::Place& place) {
  const std::vector<JsonObject> parents = item.ItemsAt("parents");
  return item.TextAt("name") == place.name && !item.BoolAt("trashed") && parents.size() == 1 &&
         parents[0].IsText() && std::string(parents[0]) == place.parent;
}

}  // namespace

// `item` is what Drive has made of it, or null after an unreadable answer.
AERROR GoogleDrive::Patch(const char* name, const std::string& id,
                          const CURLImpl::Arguments& arguments, const JsonObject& change,
                          JsonObject& item) {
  const auto ask = [&](CURLImpl& curl) {
    AskFor(curl, kRecordFields);
    for (const auto& [key, value] : arguments) curl.AddQuery(key, value);
    return SendJson(curl, "PATCH", FileUrl(id), change);
  };
  const auto read = [&](_CURLRTN& answer) {
    item = JsonObject::Parse(answer.Body()).value_or(JsonObject());
    return AERROR::SUCCESS;
  };
  // Into a shared drive only files can be moved.
  const auto refused = [](_CURLRTN& answer) {
    const bool is_folder =
        kGoogleRefusals.read(answer).code == "teamDrivesFolderMoveInNotSupported";
    return is_folder ? AERROR::NOT_SUPPORTED : AERROR::FAILED;
  };
  return Ask(name, ask, {{http::k2xx, read}}, {{http::kForbidden, refused}});
}

AERROR GoogleDrive::Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !folder || !record) return AERROR::INVALID_PARAMETER;
  if (IsUntouchable(id, *record)) return AERROR::ACCESS_DENIED;
  return Place("Rename", id, folder, {}, record);
}

AERROR GoogleDrive::Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !folder || !record) return AERROR::INVALID_PARAMETER;
  // What stands in a list of Drive's own has no other place that it could leave.
  if (IsUntouchable(id, *record) || IsVirtualId(folder) || IsVirtualId(record->parent)) {
    return AERROR::ACCESS_DENIED;
  }
  CURLImpl::Arguments parents;
  if (record->parent != folder) {
    parents = {{"removeParents", record->parent}, {"addParents", folder}};
  }
  return Place("DoParentWork", id, folder, parents, record);
}

AERROR GoogleDrive::Place(const char* name, const char* id, const char* folder,
                          const CURLImpl::Arguments& arguments, _FS_FILE_V2* record) {
  JsonObject item;
  const AERROR result = Patch(name, id, arguments, JsonOf({{"name", record->name}}), item);
  // The change is made even when the answer does not describe it.
  if (result == AERROR::SUCCESS && FillData(item, record)) tracker_.shown().Placed(folder, *record);
  return result;
}

AERROR GoogleDrive::SetFileTime(const char* id, const char* /*ctime*/, const char* /*atime*/,
                                const char* mtime, _FS_FILE_V2* out, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !out) return AERROR::INVALID_PARAMETER;
  if (IsVirtualId(id)) return AERROR::ACCESS_DENIED;
  JsonObject change = JsonOf({}), item;
  if (*OrEmpty(mtime)) change.Insert("modifiedTime", mtime);
  const AERROR result = Patch("SetFileTime", id, {}, change, item);
  return result == AERROR::SUCCESS && !FillData(item, out) ? AERROR::FAILED : result;
}

AERROR GoogleDrive::Delete(_FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!record) return AERROR::INVALID_PARAMETER;
  if (IsUntouchable(record->id, *record)) return AERROR::ACCESS_DENIED;
  const std::string id = record->id;
  const bool must_be_empty = record->attr & kAttrFolder && !GoesWithContent(*record);
  JsonObject item;
  const AERROR found = LookUp(id, item);
  if (found == AERROR::RETRY) return found;
  if (found == AERROR::SUCCESS) {
    static_cast<void>(FillData(item, record));  // else the known parents decide
  }
  AERROR result = must_be_empty ? CheckEmpty(id) : AERROR::SUCCESS;
  if (result != AERROR::SUCCESS) return result;
  result = Remove(*record, item.BoolAt("capabilities/canDelete", true));
  if (result == AERROR::SUCCESS && record->parents.size() < 2) tracker_.shown().Forget(id);
  return result;
}

// Drive deletes a folder with all that is in it, also what is in the bin or has come a moment ago.
// So this is asked last of all.
AERROR GoogleDrive::CheckEmpty(const std::string& folder) {
  bool shows_items = false;
  const auto look = [&](const JsonObject& item) {
    if (_FS_FILE_V2 shown; !item.BoolAt("trashed") && FillData(item, &shown)) {
      shows_items = true;
    } else {
      NoteUnshownItemIn(folder);
    }
  };
  const AERROR result = ListPages("/files",
                                  {{"q", InFolder(folder)},
                                   {"fields", "nextPageToken,files(" + kRecordAndTrashFields + ")"},
                                   {"supportsAllDrives", "true"},
                                   {"includeItemsFromAllDrives", "true"}},
                                  "files", look);
  return result == AERROR::SUCCESS && shows_items ? AERROR::DIR_NOT_EMPTY : result;
}

// `may_delete`: in shared drives only managers may, and the others have the bin.
AERROR GoogleDrive::Remove(const _FS_FILE_V2& record, bool may_delete) {
  JsonObject item;
  if (record.parents.size() > 1) {
    return Patch("DoParentWork", record.id, {{"removeParents", record.parent}}, JsonOf({}), item);
  }
  // The user takes such a folder for empty, and must not lose for good what they never saw.
  const bool holds_unshown_items = HoldsUnshownItems(record.id);
  if (holds_unshown_items || !may_delete) {
    // Deleting that one would empty it out of the bin.
    if (holds_unshown_items) NoteUnshownItemIn(record.parent);
    return Patch("Delete", record.id, {}, JsonOf({{"trashed", true}}), item);
  }
  return Ask("Delete", [&](CURLImpl& curl) {
    AskFor(curl, "");
    return Perform(curl, "DELETE", FileUrl(record.id));
  });
}

AERROR GoogleDrive::CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!parent || !record) return AERROR::INVALID_PARAMETER;
  if (IsVirtualId(parent)) return AERROR::ACCESS_DENIED;
  const NewIds::Place place = {parent, record->name, /*folder=*/true};
  const auto create = [&](const std::string& id, JsonObject& item) {
    JsonObject metadata = JsonOf({{"id", id}, {"name", place.name}, {"mimeType", kFolderType}});
    metadata["parents"].InsertArrayItem(place.parent);
    const auto ask = [&](CURLImpl& curl) {
      AskFor(curl, kRecordFields);
      return SendJson(curl, "POST", api_ + "/files", metadata);
    };
    const StatusHandlers handlers =
        OrCannotMake(OnJson([&](const JsonObject& answer) { item = answer; }));
    bool is_taken = false;
    const auto taken = [&](_CURLRTN&) {
      is_taken = true;
      return AERROR::ALREADY_EXISTS;
    };
    const AERROR made = Ask("CreateDirectory", ask, handlers, {{http::kConflict, taken}});
    // Also when the request went out twice: the id is ours.
    return is_taken ? AERROR::ALREADY_EXISTS : made;
  };
  JsonObject item;
  const AERROR result = CreateOnce(place, create, item);
  if (result != AERROR::SUCCESS) return result;
  if (!FillData(item, record)) return AERROR::FAILED;
  tracker_.shown().Placed(parent, *record);
  return AERROR::SUCCESS;
}

// What an earlier, unanswered attempt has made there is as good, if it is a folder. A file may have
// another content by now: ALREADY_EXISTS.
AERROR GoogleDrive::CreateOnce(const NewIds::Place& place, const Create& create, JsonObject& item) {
  for (int ids_left = 2; ids_left > 0; --ids_left) {
    std::string id;
    AERROR result = new_ids_.IdFor(place, id);
    if (result == AERROR::SUCCESS) result = create(id, item);
    if (result == AERROR::ALREADY_EXISTS) {
      result = LookUp(id, item);
      // Renamed, moved or deleted since, it is an item with a life of its own.
      if (result == AERROR::FILE_NOT_FOUND || (result == AERROR::SUCCESS && !LiesAt(item, place))) {
        new_ids_.Forget(place);
        continue;
      }
      if (result == AERROR::SUCCESS && !place.folder) return AERROR::ALREADY_EXISTS;
    }
    if (result == AERROR::SUCCESS) new_ids_.Forget(place);
    return result;
  }
  return AERROR::CAN_NOT_MAKE;
}

AERROR GoogleDrive::GenerateIds(std::vector<std::string>& ids) {
  const auto ask = [&](CURLImpl& curl) {
    curl.AddQuery("count", kIdsPerRequest);
    return Get(curl, api_ + "/files/generateIds");
  };
  return Ask("GenerateIds", ask, OnJson([&](const JsonObject& answer) {
               for (const JsonObject& id : answer.ItemsAt("ids")) ids.push_back(id);
             }));
}

}  // namespace GOOGLE
