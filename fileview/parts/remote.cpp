#include "fileview/parts/remote.h"

#include <algorithm>

#include "common/file_list.h"
#include "common/protocol_call.h"
#include "common/text_result.h"

std::optional<FileRecords> ListFolder(IProtocol_V2& protocol, const std::string& id) {
  FileList list;
  const AERROR result = CallProtocol(
      protocol, nullptr, [&](char** msg) { return protocol.GetFileList(id.c_str(), &list, msg); });
  if (result != AERROR::SUCCESS) return std::nullopt;
  return list.GetFileList();
}

std::optional<std::string> AskRootID(IProtocol_V2& protocol) {
  std::string id;
  const AERROR result = CallProtocol(protocol, nullptr, [&](char**) {
    return ReceiveText(std::bind_front(&IProtocol_V2::GetRootID, &protocol), &id);
  });
  if (result != AERROR::SUCCESS) return std::nullopt;
  return id;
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
