#include <algorithm>
#include <array>

#include "common/aside_name.h"
#include "common/http/host_call.h"
#include "common/log.h"
#include "common/path.h"
#include "common/text.h"
#include "connectors/common/quick_move.h"
#include "connectors/ftp/ftp.h"

namespace _FTP {
namespace {

constexpr char kRemoveFolder[] = "RMD ";

// Servers pass the system's words on; these say that emptying the folder would not help.
bool SaysItMayNotGo(const Reply& reply) {
  const std::string words = AsciiLower(reply.words);
  return std::ranges::any_of(std::array{": permission denied", ": operation not permitted",
                                        ": read-only file system", ": not a directory"},
                             [&](const char* reason) { return words.ends_with(reason); });
}

}  // namespace

AERROR FTP::Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) {
  ClearMessage(msg);
  if (!id || !record) return AERROR::ACCESS_VIOLATION;
  TS_LOG(DEBUG, kLogProtocol, "%s id [%s], target [%s], filename [%s], attr[%d]", __func__, id,
         OrEmpty(folder), record->name.c_str(), record->attr);
  const std::optional<std::string> target = NewId(OrEmpty(folder), record->name);
  if (!target || !CanSend(id)) return AERROR::INVALID_NAME;
  if (*target == AbsoluteId(id)) return GetFileInfo(id, record, nullptr);
  if (!(record->attr & kAttrFolder)) {
    const HostCall::FreshLook look;
    do {
      if (const AERROR refusal = CheckNewName(id, *target)) return refusal;
    } while (HostCall::Current().GoesBack());  // Somebody may have taken it since.
  }
  const Reply reply = Run(__func__, id,
                          {.commands = {"RNFR " + CommandPath(id), "RNTO " + CommandPath(*target)},
                           .may_answer_late = !IsQuickMove(*record),
                           .only_soon = true});
  if (!reply.ok()) return Failure(reply, AERROR::FILE_WRITE_FAILED);
  return DescribeChanged(*target, *record);
}

// Most servers put a renamed file in the place of one that has its name.
AERROR FTP::CheckNewName(const std::string& from, const std::string& to) {
  if (IsAsideName(get_file_name(to))) return AERROR::SUCCESS;  // Nobody else makes such names.
  const Reply sized = Run({.path = ItemPath(to)});
  if (sized.code == CURLE_REMOTE_FILE_NOT_FOUND) return AERROR::SUCCESS;
  if (!sized.ok()) return Failure(sized, AERROR::TIMEDOUT);
  if (!sized.size) {  // Not every server has a command for it.
    _FS_FILE_V2 found;
    found.id = to;
    const AERROR listed = FindListed(to, found);
    if (listed == AERROR::FILE_NOT_FOUND) return AERROR::SUCCESS;
    return listed == AERROR::SUCCESS ? AERROR::ALREADY_EXISTS : listed;
  }
  // Where capitals or accents don't count, it may be the file itself.
  std::vector<ListedItem> items;
  if (ParentPath(AbsoluteId(from)) != ParentPath(to) || !read_dir(ParentPath(to), items).ok())
    return AERROR::ALREADY_EXISTS;
  const auto has = [&](const std::string& id) {
    return std::ranges::count(items, get_file_name(id), &ListedItem::name) > 0;
  };
  return has(to) || !has(from) ? AERROR::ALREADY_EXISTS : AERROR::SUCCESS;
}

AERROR FTP::CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) {
  ClearMessage(msg);
  if (!parent || !record) return AERROR::ACCESS_VIOLATION;
  TS_LOG(DEBUG, kLogProtocol, "%s id: [%s]", __func__, parent);
  const std::optional<std::string> id = NewId(parent, record->name);
  if (!id) return AERROR::INVALID_NAME;
  const Reply reply = Run(__func__, *id, {.commands = {"MKD " + CommandPath(*id)}});
  if (!reply.ok()) return Failure(reply, AERROR::CAN_NOT_MAKE);
  record->attr = kAttrFolder;
  // It is there, also when this look fails. A caller who heard of a failure would find it taken.
  static_cast<void>(GetFileInfo(id->c_str(), record, nullptr));
  return AERROR::SUCCESS;
}

AERROR FTP::Delete(_FS_FILE_V2* record, char** msg) { return DeleteWith("DELE ", record, msg); }

AERROR FTP::DeleteDirectory(_FS_FILE_V2* record, char** msg) {
  const AERROR result = DeleteWith(kRemoveFolder, record, msg);
  const bool refused = result == AERROR::FAILED || result == AERROR::ACCESS_DENIED;
  // A link to a folder was listed as a folder, but goes like a file.
  return refused && IsLink(AbsoluteId(record->id)) ? Delete(record, msg) : result;
}

AERROR FTP::DeleteWith(const std::string& command, const _FS_FILE_V2* record, char** msg) {
  ClearMessage(msg);
  if (!record) return AERROR::ACCESS_VIOLATION;
  TS_LOG(DEBUG, kLogProtocol, "Delete id: [%s]", record->id.c_str());
  if (!CanSend(record->id)) return AERROR::INVALID_NAME;
  const Reply reply = Run("Delete", record->id,
                          {.commands = {command + CommandPath(record->id)}, .only_soon = true});
  if (reply.ok()) return AERROR::SUCCESS;
  const bool is_kept = command == kRemoveFolder && SaysItMayNotGo(reply);
  return is_kept ? AERROR::ACCESS_DENIED : Failure(reply, AERROR::FAILED);
}

AERROR FTP::Read(const char* id, long long offset, long long length,
                 std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) {
  ClearMessage(msg);
  if (!id || !sink) return AERROR::ACCESS_VIOLATION;
  if (length < 1 || IsRootId(id)) return AERROR::FILE_READ_FAILED;
  if (!CanSend(id)) return AERROR::INVALID_NAME;
  return Download(id, ItemPath(id), offset, length, std::move(handle), sink, manual_offset_);
}

AERROR FTP::Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                   _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) {
  ClearMessage(msg);
  if (!parent || !record || (!source && record->size > 0)) return AERROR::ACCESS_VIOLATION;
  const std::optional<std::string> id = NewId(parent, record->name);
  if (!id) return AERROR::INVALID_NAME;
  const Reply reply =
      Store(*id, {.path = ItemPath(*id), .handle = std::move(handle)}, source, *record, flag);
  if (!reply.ok()) return UploadFailure(reply, msg);
  record->attr = kAttrFile;
  _FS_FILE_V2 stored = *record;
  const AERROR result = GetFileInfo(id->c_str(), &stored, nullptr);
  if (result == AERROR::FILE_NOT_FOUND) return FileIsGone(msg);
  if (result != AERROR::SUCCESS) return result;
  // FTP announces no length, so a server takes a broken data connection for the end of the file.
  // And somebody may have replaced it meanwhile.
  if (stored.size != record->size) {
    TS_LOG(ERROR, kLogProtocol, "%s id: [%s] , %lld bytes sent, and now it has %lld", __func__,
           id->c_str(), record->size, stored.size);
    return AERROR::TIMEDOUT;
  }
  *record = std::move(stored);
  return AERROR::SUCCESS;
}

AERROR FTP::DescribeChanged(const std::string& id, _FS_FILE_V2& record) {
  const AERROR result = GetFileInfo(id.c_str(), &record, nullptr);
  if (result != AERROR::FILE_NOT_FOUND) return result;
  // The server has just made the item, and a host would take this code to mean the move's source.
  // A folder may be listed under another spelling of its name.
  return record.attr & kAttrFolder ? AERROR::SUCCESS : AERROR::FAILED;
}

}  // namespace _FTP
