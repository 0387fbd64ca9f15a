// Renaming, moving, making, deleting and publishing items. Links are dropped whatever the answer:
// a request that failed may have been carried out all the same.
#include "common/folder_content.h"
#include "common/path.h"
#include "connectors/common/tree_move.h"
#include "connectors/pcloud/pcloud.h"

namespace PCLOUD {
namespace {
constexpr long long kNotEmpty = 2006;
constexpr std::string_view kDeleteFile = "/deletefile";

bool IsFolder(const _FS_FILE_V2& record) { return record.attr & kAttrFolder; }
}  // namespace

AERROR PCloud::Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !*id || !folder || !record) return AERROR::INVALID_PARAMETER;
  return Relocate("Rename", id, JoinPath(ParentPath(id), record->name), record);
}

AERROR PCloud::Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !folder || !record) return AERROR::ACCESS_VIOLATION;
  const std::string target = JoinPath(folder, record->name);
  // Copying a folder would merge it into a namesake, and deleting it afterwards would take along
  // the files that arrived in between.
  if (target == id || IsFolder(*record)) return Relocate("Move", id, target, record);
  return CopyAndDelete(id, target, record);
}

AERROR PCloud::Relocate(const char* name, const std::string& from, const std::string& to,
                        _FS_FILE_V2* record) {
  if (from == to) {
    record->id = to;
    return AERROR::SUCCESS;
  }
  // The service would put the item in the place of a file that has the name.
  _FS_FILE_V2 taken;
  const AERROR free =
      IsFolder(*record) ? AERROR::FILE_NOT_FOUND : GetFileInfo(to.c_str(), &taken, nullptr);
  if (free != AERROR::FILE_NOT_FOUND)
    return free == AERROR::SUCCESS ? AERROR::ALREADY_EXISTS : free;
  // Not "toname" as well: it is the other way to name a target, and alone means the same folder.
  const AERROR result = Ask(name,
                            Api("POST", IsFolder(*record) ? "/renamefolder" : "/renamefile",
                                {{"path", from}, {"topath", to}}),
                            OnResult());
  links_.Drop(from);
  links_.Drop(to);
  return result == AERROR::SUCCESS ? Refill(to, record) : result;
}

AERROR PCloud::CopyAndDelete(const std::string& from, const std::string& target,
                             _FS_FILE_V2* record) {
  ObjectStore store;
  store.copy = [&](const StoredObject&, const std::string&) {
    const auto copy = [&](CURLImpl& curl) {
      curl.ExpectLateAnswer();
      return Call(curl, "POST", api_base_ + "/copyfile",
                  {{"path", from}, {"topath", target}, {"noover", "1"}});
    };
    bool is_taken = false;
    const auto taken = [&](const _CURLRTN&) {
      is_taken = true;
      return AERROR::ALREADY_EXISTS;
    };
    const auto check_name = [&](const JsonObject& answer) {
      const std::string name = answer.GetObject("metadata/name");
      return name == record->name ? AERROR::SUCCESS : AERROR::FAILED;
    };
    const AERROR copied = Ask("Move", copy, OnJson(check_name), {{http::kConflict, taken}});
    links_.Drop(target);
    // Also when the request went out twice: whose the copy is shows by its content.
    return is_taken ? AERROR::ALREADY_EXISTS : copied;
  };
  store.remove = [&](const StoredObject& source) { return Remove(kDeleteFile, source.path); };
  store.look_up = [&](const StoredObject& source) {
    _FS_FILE_V2 found;
    return GetFileInfo(source.path.c_str(), &found, nullptr);
  };
  store.checksum = [&](const std::string& path) {
    std::string checksum;
    const auto read = [&](const JsonObject& answer) { checksum = answer.TextAt("sha1"); };
    Ask("Move", Api("GET", "/checksumfile", {{"path", path}}), OnJson(read));
    return checksum;
  };
  store.version = [&](const std::string& path, std::string& version) {
    const auto read = [&](const JsonObject& answer) { version = answer.TextAt("metadata/hash"); };
    return Ask("Move", Api("GET", "/stat", {{"path", path}}), OnJson(read));
  };
  const AERROR result = MoveObject(store, {from}, target);
  return result == AERROR::SUCCESS ? Refill(target, record) : result;
}

AERROR PCloud::CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!parent || !record) return AERROR::ACCESS_VIOLATION;
  const std::string path = JoinPath(parent, record->name);
  const auto read = [&](const JsonObject& answer) {
    const JsonObject folder = answer.GetObject("metadata");
    record->id = path;
    FillData(folder, record);
  };
  return Ask("CreateDirectory",
             Api("PUT", "/createfolder", {{"path", path}, {"name", record->name}}),
             OrCannotMake(OnJson(read)));
}

AERROR PCloud::Delete(_FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!record) return AERROR::ACCESS_VIOLATION;
  const std::string_view function = !IsFolder(*record)         ? kDeleteFile
                                    : GoesWithContent(*record) ? "/deletefolderrecursive"
                                                               : "/deletefolder";
  return Remove(function, record->id);
}

AERROR PCloud::Remove(std::string_view function, const std::string& path) {
  const auto remove = [&](CURLImpl& curl) {
    return Call(curl, "POST", api_base_ + std::string(function), {{"path", path}});
  };
  const auto check_file = [](const JsonObject& answer) {
    return answer.BoolAt("metadata/isdeleted") ? AERROR::SUCCESS : AERROR::FAILED;
  };
  const auto refused = [](const _CURLRTN& answer) {
    return RefusalIn(answer) == kNotEmpty ? AERROR::DIR_NOT_EMPTY : AERROR::FAILED;
  };
  const AERROR result =
      Ask("Delete", remove, function == kDeleteFile ? OnJson(check_file) : OnResult(),
          {{http::kBadRequest, refused}});
  links_.Drop(path);
  return result;
}

AERROR PCloud::GetShareableLink(_FS_FILE_V2* record, std::string& link) {
  if (!record) return AERROR::ACCESS_VIOLATION;
  const char* const function = IsFolder(*record) ? "/getfolderpublink" : "/getfilepublink";
  return Ask("GetShareableLink", Api("GET", function, {{"path", record->id}}),
             OnJson([&](const JsonObject& answer) { link = answer.GetObject("link"); }));
}

}  // namespace PCLOUD
