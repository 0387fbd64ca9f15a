#include <sys/stat.h>

#include <chrono>
#include <ctime>

#include "common/aside_name.h"
#include "common/log.h"
#include "common/path.h"
#include "common/text.h"
#include "connectors/common/quick_move.h"
#include "connectors/sftp/sftp.h"

namespace _SFTP {

using namespace _FTP;

namespace {

using Clock = std::chrono::system_clock;

// Clocks that are kept in step still differ by some milliseconds.
constexpr std::chrono::milliseconds kClocksInStep{50};

// The result of a move or of a new folder. After a success the record is the item `id`.
AERROR Outcome(const Reply& reply, AERROR failure, const std::string& id, unsigned kind,
               _FS_FILE_V2& record) {
  if (!reply.ok()) return Failure(reply, failure);
  record.id = id;
  record.attr = kind;
  return AERROR::SUCCESS;
}

}  // namespace

AERROR SFTP::Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) {
  ClearMessage(msg);
  if (!id || !folder || !record) return AERROR::INVALID_PARAMETER;
  TS_LOG(DEBUG, kLogProtocol, "%s id [%s], target [%s], filename [%s], attr[%d]", __func__, id,
         folder, record->name.c_str(), record->attr);
  if (IsRootId(id)) return AERROR::SUCCESS;
  if (!IsPlainName(record->name)) return AERROR::INVALID_NAME;
  const std::string target = JoinPath(AbsoluteId(folder), record->name);
  // The server would refuse it, since the target exists.
  if (target == AbsoluteId(id)) return GetFileInfo(id, record, nullptr);

  Request request = Command("rename", {id, target});
  CarryModeOver(AbsoluteId(id), target, request);
  request.may_answer_late = !IsQuickMove(*record);
  request.only_soon = true;
  const unsigned kind = record->attr != 0 ? record->attr : kAttrFile;
  const Reply reply = Run(__func__, id, request);
  if (reply.ok()) ForgetModeOfReplaced(target);
  const AERROR result = Outcome(reply, AERROR::FAILED, target, kind, *record);
  if (result != AERROR::FAILED) return result;
  // The server has one word for all that fails.
  _FS_FILE_V2 taken;
  taken.attr = kAttrFile;
  const bool is_taken = GetFileInfo(target.c_str(), &taken, nullptr) == AERROR::SUCCESS;
  return is_taken ? AERROR::ALREADY_EXISTS : result;
}

// Programs save by renaming a new file over the old one, or the old one to a backup's name. A
// private file must stay private then, and a script executable.
void SFTP::CarryModeOver(const std::string& id, const std::string& target, Request& request) {
  if (IsAsideName(get_file_name(target)) || (target.starts_with(id) && target.ends_with('~'))) {
    auto old = FindListed(id);
    if (!old) old = FindListed(id);  // The line may have broken, and the rename would still work.
    if (!old || old->kind != ListedItem::Kind::kFile || !old->mode) return;
    const std::lock_guard lock(modes_mutex_);
    modes_of_replaced_[id] = *old->mode;
  } else if (const std::optional<int> mode = ModeOfReplaced(target)) {
    // With "*" libcurl goes on when the server refuses.
    const Request chmod = Command(string_format("*chmod %o", *mode).c_str(), {id});
    request.commands.insert(request.commands.begin(), chmod.commands.front());
  }
}

std::optional<int> SFTP::ModeOfReplaced(const std::string& id) {
  const std::lock_guard lock(modes_mutex_);
  const auto found = modes_of_replaced_.find(id);
  return found == modes_of_replaced_.end() ? std::nullopt : std::optional(found->second);
}

void SFTP::ForgetModeOfReplaced(const std::string& id) {
  const std::lock_guard lock(modes_mutex_);
  modes_of_replaced_.erase(id);
}

AERROR SFTP::CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) {
  ClearMessage(msg);
  if (!parent || !record) return AERROR::INVALID_PARAMETER;
  if (!IsPlainName(record->name)) return AERROR::INVALID_NAME;
  const std::string id = JoinPath(AbsoluteId(parent), record->name);
  Request request = Command("mkdir", {id});
  folder_mode_.ApplyTo(request.new_folder_mode);
  return Outcome(Run(__func__, id, request), AERROR::FOLDER_CREATION_FAILED, id, kAttrFolder,
                 *record);
}

AERROR SFTP::Delete(_FS_FILE_V2* record, char** msg) {
  ClearMessage(msg);
  if (!record) return AERROR::INVALID_PARAMETER;
  const std::string& id = record->id;
  Request request = Command("rm", {id});
  request.only_soon = true;
  const Reply reply = Run(__func__, id, request);
  return reply.ok() ? AERROR::SUCCESS : Failure(reply, AERROR::FAILED);
}

AERROR SFTP::DeleteDirectory(_FS_FILE_V2* record, char** msg) {
  ClearMessage(msg);
  if (!record) return AERROR::INVALID_PARAMETER;
  const std::string& id = record->id;
  const Reply reply = Run(__func__, id, Command("rmdir", {id}));
  if (reply.ok()) return AERROR::SUCCESS;
  // A link to a folder was listed as a folder, but goes like a file.
  const auto listed = reply.code == CURLE_QUOTE_ERROR ? FindListed(id) : std::nullopt;
  return listed && listed->kind == ListedItem::Kind::kLink ? Delete(record, msg)
                                                           : Failure(reply, AERROR::FAILED);
}

AERROR SFTP::Read(const char* id, long long offset, long long length,
                  std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) {
  ClearMessage(msg);
  if (!id || !sink) return AERROR::INVALID_PARAMETER;
  if (IsRootId(id)) return AERROR::FILE_READ_FAILED;
  if (length < 1) return AERROR::SUCCESS;
  return Download(id, ItemPath(id), offset, length, std::move(handle), sink);
}

AERROR SFTP::Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                    _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) {
  ClearMessage(msg);
  if (!parent || !source || !record) return AERROR::INVALID_PARAMETER;
  if (!IsPlainName(record->name)) return AERROR::INVALID_NAME;
  const std::string id = JoinPath(AbsoluteId(parent), record->name);
  Request request{.path = ItemPath(id), .handle = std::move(handle)};
  file_mode_.ApplyTo(request.new_file_mode);
  // Writable, or the next upload, which writes in place, would be refused.
  if (const auto mode = ModeOfReplaced(id)) request.new_file_mode = *mode | S_IWUSR;
  const time_t began = Clock::to_time_t(Clock::now() - kClocksInStep);
  const Reply reply = Store(id, std::move(request), source, *record, flag);
  if (!reply.ok()) return UploadFailure(reply, msg);
  ForgetModeOfReplaced(id);
  time_t time = 0;
  const AERROR lost = FindStoredTime(id, record->size, began, time);
  if (lost == AERROR::FILE_NOT_FOUND) return FileIsGone(msg);
  if (lost != AERROR::SUCCESS) return lost;  // The host will look whose it is.
  SetTimes(*record, time);
  record->id = id;
  record->attr = kAttrFile;
  return AERROR::SUCCESS;
}

// A host takes a file whose time is not the one told here for somebody else's version. But asking
// takes longer than sending a small file, so that is spared where the answer is as good as known:
// the upload began and ended in one second, of a clock that the server has been seen to share.
AERROR SFTP::FindStoredTime(const std::string& id, long long size, time_t began, time_t& time) {
  constexpr long long kLargestUnasked = 1 << 20;
  constexpr time_t kSecondsUnasked = 60;  // Or a clock may have been set meanwhile.
  constexpr unsigned kAskedAtFirst = 4, kAskedOneIn = 64;
  const time_t ended = Clock::to_time_t(Clock::now() + kClocksInStep);
  const unsigned number = uploads_++;
  const bool spot_check = number < kAskedAtFirst || number % kAskedOneIn == 0 ||
                          std::abs(ended - time_asked_at_) > kSecondsUnasked;
  time = ended;
  if (began == ended && size <= kLargestUnasked && !clocks_differ_ && !spot_check)
    return AERROR::SUCCESS;
  const Reply reply = Run({.path = ItemPath(id), .want_time = true});
  const bool is_other = reply.ok() && reply.size && *reply.size != size;
  const bool is_gone = reply.code == CURLE_REMOTE_FILE_NOT_FOUND;
  if (is_other || is_gone) {
    TS_LOG(WARNING, kLogProtocol, "Upload id [%s]: meanwhile somebody has replaced or deleted it",
           id.c_str());
    return is_other ? AERROR::TIMEDOUT : AERROR::FILE_NOT_FOUND;
  }
  time = reply.time.value_or(Clock::to_time_t(Clock::now()));
  if (reply.time) time_asked_at_ = ended;
  if (reply.time && (time < began || time > ended)) clocks_differ_ = true;
  return AERROR::SUCCESS;
}

}  // namespace _SFTP
