#include "fileview/parts/remote.h"

#include <algorithm>

#include "browse/hidden_names.h"
#include "browse/server_files.h"
#include "common/file_list.h"
#include "common/protocol_call.h"
#include "common/text_result.h"

std::optional<FileRecords> ListFolder(IProtocol_V2& protocol, const std::string& id) {
  const tsbr::ListingScope uploads(id);
  FileList list;
  const AERROR result = CallProtocol(
      protocol, nullptr, [&](char** msg) { return protocol.GetFileList(id.c_str(), &list, msg); });
  if (result != AERROR::SUCCESS) return std::nullopt;
  FileRecords records = list.GetFileList();
  std::erase_if(records, [&](const FileRecord& file) { return uploads.IsHidden(file->name); });
  return records;
}

std::optional<std::string> AskRootID(IProtocol_V2& protocol) {
  std::string id;
  const AERROR result = CallProtocol(protocol, nullptr, [&](char**) {
    return ReceiveText(std::bind_front(&IProtocol_V2::GetRootID, &protocol), &id);
  });
  if (result != AERROR::SUCCESS) return std::nullopt;
  return id;
}

// Where ids are paths, a storage that takes no notice of capitals has the name when it has another.
bool FindReplaced(IProtocol_V2& protocol, const std::string& folder_id, const FileRecords& present,
                  const std::string& name, FileRecord* replaced) {
  *replaced = FindByName(present, name);
  const tsbr::ServerFiles server(protocol);
  if (!server.ids_are_paths() || !FindLookAlike(present, name)) return true;
  const auto found = std::make_shared<_FS_FILE_V2>();
  const AERROR result = server.Find(folder_id, name, found.get());
  *replaced = result == AERROR::SUCCESS ? found : nullptr;
  return result == AERROR::SUCCESS || IsNotFound(result);
}

bool IsNameTaken(IProtocol_V2& protocol, const std::string& folder_id, FileRecords present,
                 const std::string& name, const std::string& self) {
  if (FindByName(present, name)) return true;
  std::erase_if(present, [&](const FileRecord& file) { return file->id == self; });
  FileRecord found;
  return !FindReplaced(protocol, folder_id, present, name, &found) || found;
}

FileRecord FindLookAlike(const FileRecords& records, const std::string& name) {
  const auto found = std::ranges::find(records, tsbr::NameKey(name),
                                       [](auto& record) { return tsbr::NameKey(record->name); });
  return found == records.end() ? nullptr : *found;
}

FileRecord FindByName(const FileRecords& records, const std::string& name) {
  const auto found = std::ranges::find(records, name, [](auto& record) { return record->name; });
  return found == records.end() ? nullptr : *found;
}

void SortFileList(FileRecords& records) {
  std::ranges::sort(records, [](const FileRecord& a, const FileRecord& b) {
    return IsFolder(*a) != IsFolder(*b) ? IsFolder(*a) : a->name < b->name;
  });
}
