// A folder that somebody has renamed or deleted while files are on their way into it.
#include <chrono>

#include "common/log.h"
#include "common/protocol_call.h"
#include "filesystem/serverops/path_op_ticket.h"
#include "filesystem/serverops/server_op.h"
#include "filesystem/uploads/file_upload.h"

AERROR FileUpload::FindFolder(IProtocol_V2& protocol, platform::TimePoint since, bool* is_back) {
  const std::string id = BuildServerId();
  _FS_FILE_V2 found;
  const AERROR result = LookUpItem(protocol, id, SnapshotData(), &found);
  const ServerCopy known = ServerPlaces::Instance().KnownAt(protocol, id);
  *is_back = result == AERROR::SUCCESS && known.IsThere() && known.noted_at >= since;
  return result;
}

AERROR FileUpload::BringBackFolder(platform::TimePoint since, bool* is_back) {
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  if (!protocol) return AERROR::CANCEL;
  // There it is only the beginning of its files' names.
  if (server().ids_are_paths && !server().has_real_folders) return AERROR::SUCCESS;
  const AERROR there = FindFolder(*protocol, since, is_back);
  if (!IsNotFound(there) || !server().has_real_folders) return there;
  // One upload at a time: the others would find half of the way.
  const PathOpTicket turn(GetMountPoint(), "/", UploadDrainBudgetMs());
  return turn.ready() ? MakeFolderAgain(*protocol, since, is_back) : AERROR::TIMEDOUT;
}

AERROR FileUpload::MakeFolderAgain(IProtocol_V2& protocol, platform::TimePoint since,
                                   bool* is_back) {
  const std::shared_ptr<FileUpload> above = GetParentNode();
  const AERROR there = FindFolder(protocol, since, is_back);
  if (!IsNotFound(there) || !above) return there;
  if (const AERROR result = above->MakeFolderAgain(protocol, since, is_back)) return result;

  // A server that has lost its disk has an empty folder in its place. What is stored there now
  // would be hidden once the disk is back. But it may also be one that was just made here.
  const std::string above_id = above->BuildServerId();
  const bool is_ours = ServerPlaces::Instance().KnownAt(protocol, above_id).IsThere();
  const AERROR content = is_ours ? AERROR::DIR_NOT_EMPTY : CheckFolderEmpty(protocol, above_id);
  if (content != AERROR::DIR_NOT_EMPTY)
    return content == AERROR::SUCCESS ? AERROR::PATH_NOT_FOUND : content;

  _FS_FILE_V2 folder;
  folder.name = ReadData(ServerName);
  folder.attr = kAttrFolder | kAttrNoLongPause;
  std::string message;
  const AERROR made = CallProtocol(protocol, &message, [&](char** msg) {
    return protocol.CreateDirectory(above_id.c_str(), &folder, msg);
  });
  TS_LOG_AT(made == AERROR::SUCCESS ? LOGLEVEL::MESSAGE : LOGLEVEL::ERROR, kLogFileSystem,
            "UPLOAD-FOLDER-GONE path=%s -- made again for the files that are on their way there: "
            "%s %s",
            BuildPath('/').c_str(), GetAERRORA(made), message.c_str());
  if (made != AERROR::SUCCESS) return made;
  ServerPlaces::Instance().NoteVersion(protocol, BuildServerId(), {});
  *is_back = true;
  return made;
}
