#include "browse/file_record.h"

#include "browse/result.h"

namespace tsbr {
namespace {

constexpr std::pair<const char*, std::string _FS_FILE_V2::*> kTexts[] = {
    {"id", &_FS_FILE_V2::id},        {"name", &_FS_FILE_V2::name},   {"ctime", &_FS_FILE_V2::ctime},
    {"atime", &_FS_FILE_V2::atime},  {"mtime", &_FS_FILE_V2::mtime}, {"ctx", &_FS_FILE_V2::ctx},
    {"parent", &_FS_FILE_V2::parent}};

}  // namespace

JsonObject FileToJson(const _FS_FILE_V2& file) {
  JsonObject json;
  for (const auto& [name, text] : kTexts) json.Insert(name, file.*text);
  json.Insert("attr", static_cast<int>(file.attr));
  json.Insert("is_dir", IsDirectory(file));
  json.Insert("size", file.size);
  json.Insert("parents", JsonObject::GetEmptyArray());
  for (const std::string& parent : file.parents) json["parents"].InsertArrayItem(parent);
  return json;
}

bool JsonToFile(const char* text, _FS_FILE_V2* file) {
  const std::optional<const JsonObject> json = JsonObject::Parse(text);
  if (!json || !json->IsObject()) return false;
  for (const auto& [name, member] : kTexts) file->*member = TextOnly(*json, name);
  const JsonObject attr = (*json)["attr"];
  const long long whole = json->NumberAt("attr");
  file->attr = attr.IsNumber() && static_cast<double>(attr) == whole ? whole : int{kAttrFile};
  file->size = (*json)["size"].IsNumber() ? json->NumberAt("size") : 0;
  file->parents.clear();
  for (const JsonObject& parent : json->ItemsAt("parents")) {
    if (parent.IsText()) file->parents.push_back(parent);
  }
  return !file->id.empty();
}

char* NotAFileEntry() { return Fail(TSBR_INVALID_ARGUMENT, "file_json is not a file entry"); }

std::string TextOnly(const JsonObject& object, const char* path) {
  const auto member = object.Find(path);
  return member && member->IsText() ? static_cast<std::string>(*member) : std::string();
}

}  // namespace tsbr
