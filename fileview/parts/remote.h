// What the file windows ask of a connector in order to show it. These wait for the server, so they
// belong to a worker; they throw nothing.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/protocol.h"

using FileRecord = std::shared_ptr<_FS_FILE_V2>;  // Not changed once it is shared.
using FileRecords = std::vector<FileRecord>;

inline bool IsFolder(const _FS_FILE_V2& item) { return item.attr & kAttrFolder; }

// Without what running uploads use on the way.
std::optional<FileRecords> ListFolder(IProtocol_V2& protocol, const std::string& id);
std::optional<std::string> AskRootID(IProtocol_V2& protocol);

// What an upload of that name would replace in the folder, which holds `present`: the server's file
// as a look-up gives it, or null. False when the server doesn't say.
bool FindReplaced(IProtocol_V2& protocol, const std::string& folder_id, const FileRecords& present,
                  const std::string& name, FileRecord* replaced);

// Whether the folder has an item of that name, or may have one. `self`, the id of an item that is
// to be renamed, may take its own name in other capitals.
bool IsNameTaken(IProtocol_V2& protocol, const std::string& folder_id, FileRecords present,
                 const std::string& name, const std::string& self = {});

// The first whose name differs at most in capitals or in how its accents are composed.
FileRecord FindLookAlike(const FileRecords& records, const std::string& name);
FileRecord FindByName(const FileRecords& records, const std::string& name);  // Capitals count.
void SortFileList(FileRecords& records);  // Folders first, then by the bytes of the names.
